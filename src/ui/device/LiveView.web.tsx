import { type CSSProperties, useEffect, useRef } from 'react';
import type { MediaTracks } from '../../platform/mediaStreams';
import { useLatest } from '../../state/hooks/useLatest';

interface LiveViewProps {
  readonly stream: MediaTracks;
  /** As in a mirror, which is how people know themselves. */
  readonly mirrored: boolean;
  /** Shows all of the picture, rather than filling the parent with it. */
  readonly whole?: boolean;
  /** Told when the first picture has come, and when another shape has. */
  readonly onFrameSize?: (width: number, height: number) => void;
}

const FILL: CSSProperties = { position: 'absolute', inset: 0, width: '100%', height: '100%' };

/** What a camera sees at this moment, here or elsewhere, without its sound. */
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
