import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { View } from 'react-native';
import { useMounted } from '../../../state/hooks/useMounted';
import { useObjectUrl } from '../../../state/hooks/useObjectUrl';
import { patch } from '../../../state/store';
import type { Attachment } from '../../../vocabulary/files/media';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { colors, radius, space } from '../../theme';
import type { ThreadMessage } from '../conversation';
import { openActions, type PlayedVideo, useThread, useThreadState } from '../threadContext';
import { FileNote } from './FileCard';
import { useMedia } from './useMedia';
import { useMediaFile } from './useMediaFile';
import { VideoPlayer, type VideoPlayerHandle } from './VideoPlayer';
import { VideoPoster } from './VideoPoster';

const CANNOT_PLAY = 'Can’t play this video here — long-press it to save it';
const USUAL_ASPECT = 16 / 9;

/** Keeps a finger on the player's slider from scrolling the list or pulling the row. */
const KEEPS_TOUCHES = {
  onStartShouldSetResponder: () => true,
  onResponderTerminationRequest: () => false,
};

interface VideoTileProps {
  readonly attachment: Attachment;
  readonly message: ThreadMessage;
  /** Absent if the message has no actions. */
  readonly onLongPress?: () => void;
}

type Sized = Pick<Attachment, 'w' | 'h'>;
const aspectOf = ({ w, h }: Sized): number => (w && h ? Math.min(2, Math.max(0.5, w / h)) : USUAL_ASPECT);

/** The size of a video in its message. */
export const videoFrame = (video: Sized) => [styles.frame, { aspectRatio: aspectOf(video) }];

/** A video of a message, which plays in its place. */
export function VideoTile(props: VideoTileProps) {
  const { attachment, message, onLongPress } = props;
  const { mediaId } = attachment;
  const thread = useThread();
  const { state } = thread;
  const video = useThreadState(({ video }) =>
    video?.attachment.mediaId === mediaId && video.where === 'row' ? video : null,
  );
  const [isUnplayable, setUnplayable] = useState(false);
  const file = useMediaFile(attachment, message.fromUserId);
  const { client } = useMedia();
  const mounted = useMounted();
  const play = async () => {
    const contents = await client.fileOf(attachment, message.fromUserId);
    if (!contents || !mounted.current) return;
    const last = state.get().video;
    const at = last?.attachment.mediaId === mediaId ? last.at : 0;
    setUnplayable(false);
    patch(state, { video: { attachment, message, file: contents, at, where: 'row' } });
  };
  const hold = onLongPress && (() => openActions(thread, { message, video: attachment }));
  const frame = videoFrame(attachment);
  return (
    <View>
      {video ? (
        <View testID="media-video-playing" style={frame} {...KEEPS_TOUCHES}>
          <InlinePlayer video={video} onError={() => setUnplayable(true)} />
        </View>
      ) : (
        <View style={frame}>
          <VideoPoster attachment={attachment} file={file} onPlay={() => void play()} onLongPress={hold} />
        </View>
      )}
      <FileNote text={isUnplayable && file.state === 'ready' ? CANNOT_PLAY : file.note} />
    </View>
  );
}

function InlinePlayer({ video, onError }: { readonly video: PlayedVideo; readonly onError: () => void }) {
  const { state } = useThread();
  const player = useRef<VideoPlayerHandle>(null);
  const url = useObjectUrl(video.file);
  /** Does nothing if another video is playing by now, or this one in full screen. */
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

const styles = createStyles({
  frame: { width: '100%', maxHeight: 320, overflow: 'hidden', borderRadius: radius.sm },
  expand: {
    position: 'absolute',
    top: space.xs,
    right: space.xs,
    borderRadius: radius.pill,
    backgroundColor: colors.mediaPlate,
  },
});
