import { useRef } from 'react';
import { View } from 'react-native';
import { useObjectUrl } from '../../../state/hooks/useObjectUrl';
import { patch } from '../../../state/store';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { ModalWindow } from '../../overlays/ModalWindow';
import { useSafeInsets } from '../../safeArea';
import { iconSize, space } from '../../theme';
import { VideoPlayer, type VideoPlayerHandle } from '../media/VideoPlayer';
import { type PlayedVideo, useThread, useThreadState } from '../threadContext';

/** The video that plays in full screen. */
export function OpenVideo() {
  const video = useThreadState(({ video }) => (video?.where === 'screen' ? video : null));
  return video && <FullVideo video={video} />;
}

function FullVideo({ video }: { readonly video: PlayedVideo }) {
  const { state } = useThread();
  const { top } = useSafeInsets();
  const player = useRef<VideoPlayerHandle>(null);
  const url = useObjectUrl(video.file);
  const close = () =>
    patch(state, { video: { ...video, at: player.current?.position() ?? video.at, where: 'nowhere' } });
  return (
    <ModalWindow label="Video" onBack={close}>
      <View style={[styles.window, { paddingTop: top }]}>
        <View style={styles.bar}>
          <IconButton
            name="close"
            variant="plain"
            glyphSize={iconSize.lg}
            accessibilityLabel="Close video"
            testID="video-close"
            onPress={close}
          />
        </View>
        <View style={styles.stage}>
          {url && (
            <VideoPlayer
              ref={player}
              url={url}
              label="Video"
              from={video.at}
              takesScreen
              onLeft={close}
              onError={close}
            />
          )}
        </View>
      </View>
    </ModalWindow>
  );
}

const styles = createStyles({
  window: { flex: 1, backgroundColor: '#000000' },
  bar: { flexDirection: 'row', padding: space.sm },
  stage: { flex: 1, minHeight: 0 },
});
