import { View } from 'react-native';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetActions } from '../../overlays/SheetActions';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { voiceBusyLine, voiceTalkingLine } from './voiceLines';

interface JoinVoiceSheetProps {
  readonly channelName: string;
  /** Who is in the call: known names, and the number of all others. */
  readonly names: readonly string[];
  readonly unnamed: number;
  /** The device is in another call. */
  readonly busy: boolean;
  readonly onJoin: () => void;
  readonly onClose: () => void;
}

/** Asks before the microphone goes live in a voice channel. */
export function JoinVoiceSheet({ channelName, names, unnamed, busy, onJoin, onClose }: JoinVoiceSheetProps) {
  const title = busy ? 'You’re already in a call' : `Join the voice call in ${channelName}?`;
  const warning = names.length + unnamed > 0 ? ' They’ll hear you as soon as you join.' : '';
  const line = busy ? voiceBusyLine(channelName) : voiceTalkingLine(names, unnamed) + warning;
  return (
    <BottomSheet accessibilityLabel={title} onClose={onClose}>
      <View style={styles.texts}>
        <Text role="heading" numberOfLines={2} style={styles.title}>
          {title}
        </Text>
        <Text style={styles.line}>{line}</Text>
      </View>
      {busy ? (
        <View style={styles.ok}>
          <ActionButton wide testID="join-voice-ok" label="OK" onPress={onClose} />
        </View>
      ) : (
        <SheetActions
          cancel={{ label: 'Cancel', onPress: onClose, testID: 'join-voice-cancel' }}
          primary={{
            label: 'Join',
            testID: 'join-voice-join',
            onPress() {
              onClose();
              onJoin();
            },
          }}
        />
      )}
    </BottomSheet>
  );
}

const styles = createStyles({
  texts: { gap: space.sm, paddingHorizontal: space.md },
  title: { color: colors.text, fontSize: typeScale.titleLg, fontWeight: '700' },
  line: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 20 },
  ok: { flexDirection: 'row', marginTop: space.md, marginHorizontal: space.md },
});
