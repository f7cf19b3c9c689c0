import { type CSSProperties, type Ref, useEffect, useImperativeHandle, useRef } from 'react';
import { useLatest } from '../../../state/hooks/useLatest';
import { callInFront } from '../../../state/stores/callInFront';

export interface VideoPlayerHandle {
  /** Position in seconds; 0 once the video has ended. */
  position(): number;
}

interface VideoPlayerProps {
  readonly ref?: Ref<VideoPlayerHandle>;
  readonly url: string;
  readonly label: string;
  /** Where to begin, in seconds. */
  readonly from: number;
  /** Plays in full screen, if the browser allows it. */
  readonly takesScreen?: boolean;
  /** Called when the video was scrolled out of view, or has left full screen. */
  readonly onLeft: () => void;
  /** Called when the browser can't play the video. */
  readonly onError: () => void;
}

const FILL: CSSProperties = {
  position: 'absolute',
  inset: 0,
  width: '100%',
  height: '100%',
  objectFit: 'contain',
  backgroundColor: 'black',
};

/** With "nofullscreen" alone, the browser still shows the button in grey. */
const NO_SCREEN_BUTTON =
  'video[controlslist~=nofullscreen]::-webkit-media-controls-fullscreen-button { display: none }';

const positionOf = ({ ended, currentTime }: HTMLVideoElement) => (ended ? 0 : currentTime);

/** Plays at once, with the browser's own controls. */
export function VideoPlayer(props: VideoPlayerProps) {
  const { ref, url, label, from, takesScreen = false } = props;
  const video = useRef<HTMLVideoElement>(null);
  const latest = useLatest(props);
  useImperativeHandle(ref, () => {
    const element = video.current!;
    return { position: () => positionOf(element) };
  }, []);

  useEffect(() => {
    const element = video.current!;
    element.currentTime = from;
    // Browsers refuse this until somebody has touched the page. The person can still use the controls.
    if (!callInFront.get()) element.play().catch(() => {});
  }, [from]);

  useEffect(
    () =>
      callInFront.subscribe(() => {
        const element = video.current;
        if (!callInFront.get() || !element) return;
        element.pause();
        // Nothing of the app shows above a full-screen video, so the call could not be answered.
        if (document.fullscreenElement === element) void document.exitFullscreen();
      }),
    [],
  );

  useEffect(() => {
    const element = video.current!;
    const leave = () => latest.current.onLeft();
    if (!takesScreen) {
      const inView = new IntersectionObserver((seen) => {
        if (!seen.at(-1)!.isIntersecting) leave();
      });
      inView.observe(element);
      return () => inView.disconnect();
    }
    const onChange = () => {
      if (document.fullscreenElement !== element) leave();
    };
    element.requestFullscreen().then(
      () => element.addEventListener('fullscreenchange', onChange),
      () => {},
    );
    return () => element.removeEventListener('fullscreenchange', onChange);
  }, [takesScreen, latest]);

  return (
    <>
      <style href="video-player" precedence="default">
        {NO_SCREEN_BUTTON}
      </style>
      {/* biome-ignore lint/a11y/useMediaCaption: people send no captions with their videos */}
      <video
        ref={video}
        src={url}
        aria-label={label}
        controls
        playsInline
        disablePictureInPicture
        controlsList={takesScreen ? 'nodownload' : 'nodownload nofullscreen'}
        onError={() => latest.current.onError()}
        onLoadedMetadata={({ currentTarget }) => {
          // Of some videos the browser can play only the sound, with a black picture.
          if (currentTarget.videoWidth === 0) latest.current.onError();
        }}
        style={FILL}
      />
    </>
  );
}
