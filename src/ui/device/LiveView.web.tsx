import { type CSSProperties, useEffect, useRef } from 'react';
import type { MediaTracks } from '../../platform/capture/mediaStreams';
import { useLatest } from '../../state/hooks/useLatest';

interface LiveViewProps {
  readonly stream: MediaTracks;
  /** Flips the picture like a mirror, as people are used to seeing themselves. */
  readonly mirrored: boolean;
  /** Shows the whole picture instead of cropping it to fill the parent. */
  readonly whole?: boolean;
  /** Called with the first frame and whenever the size changes. */
  readonly onFrameSize?: (width: number, height: number) => void;
}

const FILL: CSSProperties = { position: 'absolute', inset: 0, width: '100%', height: '100%' };

/** Live video from a camera, here or at another person's, without sound. */
export function LiveView({ stream, mirrored, whole = false, onFrameSize }: LiveViewProps) {
  const video = useRef<HTMLVideoElement>(null);
  const tell = useLatest(onFrameSize);
  useEffect(() => {
    const element = video.current;
    if (!element) return;
    element.srcObject = stream as MediaStream;
    const onResize = () => tell.current?.(element.videoWidth, element.videoHeight);
    element.addEventListener('resize', onResize);
    return () => {
      element.removeEventListener('resize', onResize);
      element.srcObject = null;
    };
  }, [stream, tell]);
  return (
    <video
      ref={video}
      autoPlay
      muted
      playsInline
      aria-hidden
      style={{
        ...FILL,
        objectFit: whole ? 'contain' : 'cover',
        transform: mirrored ? 'scaleX(-1)' : undefined,
      }}
    />
  );
}
