import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useFileAddress } from '../../../state/hooks/useFileAddress';
import { patch } from '../../../state/store';
import { formatBytes } from '../../../vocabulary/bytes';
import type { Attachment } from '../../../vocabulary/files/media';
import { safeFileName } from '../../../vocabulary/files/mediaFiles';
import { FILE_CARD_COPY, formatVideoDuration } from '../../../vocabulary/files/mediaTexts';
import { IconButton } from '../../controls/IconButton';
import { Icon, type IconName } from '../../Icon';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import type { ThreadMessage } from '../conversation';
import { ROW_LONG_PRESS_MS } from '../row/messageRowRules';
import { type PlayedVideo, useThread, useThreadState } from '../threadContext';
import { FileNote } from './FileCard';
import { FileButton, ProgressTrack } from './filePieces';
import { Picture } from './Picture';
import { placeholderFor } from './placeholder';
import { useMedia } from './useMedia';
import { useMediaFile } from './useMediaFile';
import { VideoPlayer, type VideoPlayerHandle } from './VideoPlayer';

const CANNOT_PLAY = 'Can’t play this video here — long-press it for Open with…';
const USUAL_ASPECT = 16 / 9;

interface VideoTileProps {
  readonly attachment: Attachment;
  readonly message: ThreadMessage;
  readonly onLongPress?: () => void;
}

const aspectOf = ({ w, h }: Attachment): number =>
  w && h ? Math.min(2, Math.max(0.5, w / h)) : USUAL_ASPECT;

/** A video of a message, which plays in its place. */
export function VideoTile(props: VideoTileProps) {
  const { attachment, message } = props;
  const { mediaId } = attachment;
  const { state } = useThread();
  const video = useThreadState(({ video }) =>
    video?.attachment.mediaId === mediaId && video.where === 'row' ? video : null,
  );
  const [isUnplayable, setUnplayable] = useState(false);
  const file = useMediaFile(attachment, message.fromUserId);
  const { client } = useMedia();
  const play = async () => {
    const contents = await client.fileOf(attachment, message.fromUserId);
    if (!contents) return;
    const last = state.get().video;
    const at = last?.attachment.mediaId === mediaId ? last.at : 0;
    setUnplayable(false);
    patch(state, { video: { attachment, message, file: contents, at, where: 'row' } });
  };
  const frame = [styles.frame, { aspectRatio: aspectOf(attachment) }];
  return (
    <View>
      {video ? (
        <View testID="media-video-playing" style={frame}>
          <InlinePlayer video={video} onError={() => setUnplayable(true)} />
        </View>
      ) : (
        <View style={frame}>
          <Poster {...props} file={file} onPlay={() => void play()} />
        </View>
      )}
      <FileNote text={isUnplayable && file.state === 'ready' ? CANNOT_PLAY : file.note} />
    </View>
  );
}

function InlinePlayer({ video, onError }: { readonly video: PlayedVideo; readonly onError: () => void }) {
  const { state } = useThread();
  const player = useRef<VideoPlayerHandle>(null);
  const url = useFileAddress(video.file);
  /** Another video may play by now, or this one over the whole screen. */
  const end = useCallback(
    (where: PlayedVideo['where']) => {
      if (state.get().video !== video) return;
      patch(state, { video: { ...video, where, at: player.current?.position() ?? video.at } });
    },
    [state, video],
  );
  useLayoutEffect(() => () => end('nowhere'), [end]);
  if (!url) return null;
  return (
    <>
      <VideoPlayer
        ref={player}
        url={url}
        label="Video"
        from={video.at}
        onLeft={() => end('nowhere')}
        onError={() => {
          end('nowhere');
          onError();
        }}
      />
      <View style={styles.expand}>
        <IconButton
          name="expand"
          variant="plain"
          accessibilityLabel="Full screen"
          testID="media-video-expand"
          onPress={() => end('screen')}
        />
      </View>
    </>
  );
}

interface PosterProps extends VideoTileProps {
  readonly file: ReturnType<typeof useMediaFile>;
  readonly onPlay: () => void;
}

/** The video while it doesn't play. */
function Poster({ attachment, file, onPlay, onLongPress }: PosterProps) {
  const { state, percent } = file;
  const { status, action } = FILE_CARD_COPY[state];
  const name = safeFileName(useMedia().client.nameOf(attachment));
  const meta = [formatVideoDuration(attachment.durationMs), formatBytes(attachment.bytes)]
    .filter(Boolean)
    .join(' · ');
  const isComing = state === 'downloading';
  const isFailed = state === 'failed' || state === 'key-unavailable';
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
        <View style={styles.coming}>
          <Text style={styles.percent}>{percent}%</Text>
          <FileButton
            label="Cancel"
            spoken={`Cancel downloading ${name}`}
            testID="media-video-cancel"
            onPress={file.cancel}
          />
          <View style={styles.track}>
            <ProgressTrack label={`Downloading ${name}`} fraction={percent / 100} />
          </View>
        </View>
      )}
    </>
  );
}

const FILL = { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0 } as const;
const DISC = 52;

const styles = StyleSheet.create({
  frame: { width: '100%', maxHeight: 320, overflow: 'hidden', borderRadius: radius.sm },
  expand: {
    position: 'absolute',
    top: space.xs,
    right: space.xs,
    borderRadius: radius.pill,
    backgroundColor: colors.mediaPlate,
  },
  poster: { ...FILL, alignItems: 'center', justifyContent: 'center' },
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
