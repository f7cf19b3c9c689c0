import { Pressable, View } from 'react-native';
import { formatBytes } from '../../../vocabulary/bytes';
import type { Attachment } from '../../../vocabulary/files/media';
import { safeFileName } from '../../../vocabulary/files/mediaFiles';
import { FILE_CARD_COPY, formatVideoDuration } from '../../../vocabulary/files/mediaTexts';
import { pressOnMenuKey } from '../../browserProps';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Icon, type IconName } from '../../Icon';
import { NewlyShown } from '../../overlays/NewlyShown';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import { ROW_LONG_PRESS_MS } from '../row/messageRowRules';
import { ProgressTrack } from './filePieces';
import { Picture } from './Picture';
import { placeholderFor } from './placeholder';
import { useMediaName } from './useMedia';
import type { useMediaFile } from './useMediaFile';

interface VideoPosterProps {
  readonly attachment: Attachment;
  readonly onLongPress?: () => void;
  readonly file: ReturnType<typeof useMediaFile>;
  readonly onPlay: () => void;
}

/** The preview of a video while it isn't playing. */
export function VideoPoster({ attachment, file, onPlay, onLongPress }: VideoPosterProps) {
  const { state, percent } = file;
  const { status, action } = FILE_CARD_COPY[state];
  const name = safeFileName(useMediaName(attachment));
  const meta = [formatVideoDuration(attachment.durationMs), formatBytes(attachment.bytes)]
    .filter(Boolean)
    .join(' · ');
  const isComing = state === 'downloading';
  const isFailed = ['failed', 'disk-full', 'key-unavailable'].includes(state);
  const told = state === 'ready' || state === 'idle' || isComing ? null : status;
  const verb = state === 'ready' ? 'Play' : action === 'retry' ? 'Try again' : action && 'Download';
  const icon: IconName = state === 'ready' ? 'play' : isFailed ? 'close' : 'download';
  const spoken = isComing
    ? `Video ${name}, ${meta}, downloading ${percent}%`
    : [`${verb ? `${verb} video` : 'Video'} ${name}`, meta, told].filter(Boolean).join(', ');
  const { uri, color } = placeholderFor(attachment.blurhash);
  return (
    <>
      <Pressable
        role="button"
        aria-label={spoken}
        aria-busy={isComing}
        aria-disabled={isComing}
        disabled={isComing || !(verb || onLongPress)}
        testID="media-video-tile"
        onPress={state === 'ready' ? onPlay : verb ? file.download : undefined}
        onLongPress={onLongPress}
        delayLongPress={ROW_LONG_PRESS_MS}
        {...pressOnMenuKey(onLongPress)}
        style={({ pressed }) => [styles.poster, { backgroundColor: color }, pressed && styles.pressed]}
      >
        {uri && <Picture url={uri} fit="cover" />}
        {!isComing && verb && (
          <View style={[styles.disc, isFailed && styles.discFailed]}>
            <Icon name={icon} size={26} color={colors.onAccent} />
          </View>
        )}
        <View style={styles.chip}>
          <Text numberOfLines={1} style={styles.chipText}>
            {[meta, told].filter(Boolean).join(' · ')}
          </Text>
        </View>
      </Pressable>
      {isComing && (
        <NewlyShown question style={styles.coming}>
          <Text style={styles.percent}>{percent}%</Text>
          <ActionButton
            tone="plain"
            onBubble
            small
            label="Cancel"
            spoken={`Cancel downloading ${name}`}
            testID="media-video-cancel"
            onPress={file.cancel}
          />
          <View style={styles.track}>
            <ProgressTrack label={`Downloading ${name}`} fraction={percent / 100} />
          </View>
        </NewlyShown>
      )}
    </>
  );
}

const FILL = { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0 } as const;
const DISC = 52;

const styles = createStyles({
  // The outline is drawn inside, because the frame would cut it off.
  poster: { ...FILL, alignItems: 'center', justifyContent: 'center', outlineOffset: -3 },
  pressed: { opacity: 0.85 },
  disc: {
    width: DISC,
    height: DISC,
    borderRadius: DISC / 2,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: colors.mediaPlate,
  },
  discFailed: { backgroundColor: colors.danger },
  chip: {
    position: 'absolute',
    left: space.sm,
    bottom: space.sm,
    maxWidth: '85%',
    paddingVertical: 3,
    paddingHorizontal: space.sm,
    borderRadius: radius.sm,
    backgroundColor: colors.mediaPlate,
  },
  chipText: { color: colors.onAccent, fontSize: typeScale.meta },
  coming: {
    ...FILL,
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.sm,
    backgroundColor: colors.scrim,
  },
  percent: { color: colors.onAccent, fontSize: typeScale.titleLg, fontWeight: '700' },
  track: { position: 'absolute', left: 0, right: 0, bottom: 0 },
});
