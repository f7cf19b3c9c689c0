import { useState } from 'react';
import { Pressable, View } from 'react-native';
import {
  ALSO_MUTE_CHANNELS_LABEL,
  CHANNEL_PHONE_NOTICE,
  MUTE_DURATIONS,
  type MuteScope,
  muteScopeHint,
  muteUntil,
  UNMUTE_WITH_CHANNELS_LABEL,
  unmuteActionLabel,
} from '../../../account/notifications/mutes';
import { pressOnSpace } from '../../browserProps';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetRow } from '../../overlays/SheetRow';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../../theme';

interface MuteSheetProps {
  readonly title: string;
  readonly muted: boolean;
  readonly scope: MuteScope;
  readonly hasChannels: boolean;
  readonly anyChannelMuted: boolean;
  readonly onMute: (until: number, channelsToo: boolean) => void;
  readonly onUnmute: (channelsToo: boolean) => void;
  readonly onClose: () => void;
}

export function MuteSheet(props: MuteSheetProps) {
  const { title, muted, scope, hasChannels, anyChannelMuted, onMute, onUnmute, onClose } = props;
  const [channelsToo, setChannelsToo] = useState(false);
  const heading = muted ? `${title} is muted` : `Mute ${title}`;
  return (
    <BottomSheet scrollable accessibilityLabel={heading} onClose={onClose}>
      <View style={styles.head}>
        <Text role="heading" numberOfLines={1} style={styles.title}>
          {heading}
        </Text>
        <Text style={styles.hint}>{muteScopeHint(scope, muted)}</Text>
        {scope === 'community' && <Text style={styles.hint}>{CHANNEL_PHONE_NOTICE}</Text>}
      </View>
      {muted ? (
        <SheetRow
          icon="bell"
          label={unmuteActionLabel(scope)}
          testID="mute-unmute"
          onClose={onClose}
          onPress={() => onUnmute(false)}
        />
      ) : (
        <>
          {hasChannels && <ChannelsTick ticked={channelsToo} onChange={setChannelsToo} />}
          {MUTE_DURATIONS.map(({ label, ms }) => (
            <SheetRow
              key={label}
              icon="bellOff"
              label={label}
              testID={`mute-${ms}`}
              onClose={onClose}
              onPress={() => onMute(muteUntil(ms), channelsToo)}
            />
          ))}
        </>
      )}
      {muted && anyChannelMuted && (
        <SheetRow
          icon="bell"
          label={UNMUTE_WITH_CHANNELS_LABEL}
          testID="mute-unmute-all"
          onClose={onClose}
          onPress={() => onUnmute(true)}
        />
      )}
    </BottomSheet>
  );
}

function ChannelsTick({ ticked, onChange }: { ticked: boolean; onChange: (ticked: boolean) => void }) {
  const flip = () => onChange(!ticked);
  return (
    <Pressable
      role="checkbox"
      aria-checked={ticked}
      testID="mute-also-channels"
      {...pressOnSpace(flip)}
      onPress={flip}
      style={({ pressed }) => [styles.tickRow, pressed && styles.pressed]}
    >
      <View style={[styles.box, ticked && styles.boxTicked]}>
        {ticked && <Icon name="check" size={iconSize.marker} color={colors.onAccent} />}
      </View>
      <Text style={styles.tickLabel}>{ALSO_MUTE_CHANNELS_LABEL}</Text>
    </Pressable>
  );
}

const styles = createStyles({
  head: { gap: space.xs, paddingHorizontal: space.md, paddingBottom: space.sm },
  title: { color: colors.text, fontSize: typeScale.titleLg, fontWeight: '700' },
  hint: { color: colors.textFaint, fontSize: typeScale.meta, lineHeight: 17 },
  tickRow: {
    minHeight: touch.min,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingHorizontal: space.md,
    borderRadius: radius.sm,
  },
  pressed: { backgroundColor: colors.bgElevated },
  box: {
    width: iconSize.md,
    height: iconSize.md,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 6,
    borderWidth: 2,
    borderColor: colors.controlOff,
  },
  boxTicked: { borderColor: colors.accent, backgroundColor: colors.accent },
  tickLabel: { color: colors.text, fontSize: typeScale.title },
});
