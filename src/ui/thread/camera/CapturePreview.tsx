import { useEffect } from 'react';
import { View } from 'react-native';
import { announce } from '../../../platform/screen/announce';
import { useObjectUrl } from '../../../state/hooks/useObjectUrl';
import { ActionButton } from '../../controls/ActionButton';
import { TextEntry } from '../../controls/TextEntry';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { useKeyboardHeight } from '../../keyboard/height';
import { NewlyShown } from '../../overlays/NewlyShown';
import { useSafeInsets } from '../../safeArea';
import { Text } from '../../Text';
import { colors, radius, space, touch, typeScale } from '../../theme';
import { Picture } from '../media/Picture';
import { RoundButton } from './cameraButtons';
import type { Capture } from './captureCamera';
import { Plate } from './Plate';
import { formatClock } from './shutterRules';

interface CapturePreviewProps {
  readonly capture: Capture;
  readonly caption: string;
  readonly onCaption: (caption: string) => void;
  readonly joinsMessage: boolean;
  readonly onRetake: () => void;
  readonly onSend: () => void;
  readonly onClose: () => void;
}

/** Shows a photo or video before it is sent. */
export function CapturePreview(props: CapturePreviewProps) {
  const { capture, caption, onCaption, joinsMessage, onRetake, onSend, onClose } = props;
  const { note } = capture;
  const { top, bottom } = useSafeInsets();
  const keyboard = useKeyboardHeight();
  useEffect(() => {
    if (note) announce(note);
  }, [note]);
  return (
    <View style={styles.screen}>
      <Stage capture={capture} />
      <View style={[styles.close, { top: top + space.sm }]}>
        <RoundButton name="close" label="Discard and close" onPress={onClose} />
      </View>
      {/* These buttons appear where the shutter was, and ignore presses that were meant for it. */}
      <NewlyShown question style={[styles.bar, { paddingBottom: Math.max(bottom, keyboard) + space.md }]}>
        {note && <Plate text={note} />}
        {joinsMessage && <Text style={styles.joins}>This joins the message you’re writing.</Text>}
        <TextEntry
          multiline
          numberOfLines={1}
          value={caption}
          onChangeText={onCaption}
          placeholder="Add a caption…"
          aria-label="Caption"
          testID="camera-caption"
          style={styles.caption}
        />
        <View style={styles.buttons}>
          <ActionButton wide tone="plain" label="Retake" testID="camera-retake" onPress={onRetake} />
          <ActionButton
            wide
            icon={joinsMessage ? 'plus' : 'send'}
            label={joinsMessage ? 'Add to message' : 'Send'}
            testID="camera-send"
            onPress={onSend}
          />
        </View>
      </NewlyShown>
    </View>
  );
}

function Stage({ capture: { item, isVideo } }: { readonly capture: Capture }) {
  const url = useObjectUrl(isVideo ? null : item.file);
  if (isVideo) {
    return (
      <View style={[styles.stage, styles.centred]}>
        <View testID="camera-preview-video" style={styles.video}>
          <Icon name="video" size={32} color={colors.text} />
          <Text style={styles.videoText}>{`Video · ${formatClock(item.durationMs ?? 0)}`}</Text>
        </View>
      </View>
    );
  }
  return (
    <View role="img" aria-label="The photo you took" testID="camera-preview-photo" style={styles.stage}>
      {url && <Picture url={url} fit="contain" />}
    </View>
  );
}

const styles = createStyles({
  screen: { flex: 1, justifyContent: 'flex-end' },
  stage: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0 },
  centred: { alignItems: 'center', justifyContent: 'center' },
  video: {
    alignItems: 'center',
    gap: space.md,
    padding: space.xl,
    borderRadius: radius.md,
    backgroundColor: colors.bgElevated,
  },
  videoText: { color: colors.text, fontSize: typeScale.titleLg, fontWeight: '600' },
  close: { position: 'absolute', left: space.md },
  bar: { gap: space.md, padding: space.md, backgroundColor: colors.mediaPlate },
  joins: { color: colors.text, fontSize: typeScale.meta, textAlign: 'center' },
  caption: {
    maxHeight: 2.5 * touch.min,
    paddingVertical: space.md,
    ...({ fieldSizing: 'content' } as object),
  },
  buttons: { flexDirection: 'row', gap: space.md },
});
