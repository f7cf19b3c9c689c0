import { useEffect, useRef } from 'react';

interface LiveViewProps {
  readonly stream: MediaStream;
  /** As in a mirror, which is how people know themselves. */
  readonly mirrored: boolean;
}

/** What the camera sees, filling its parent. */
export function LiveView({ stream, mirrored }: LiveViewProps) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    if (video.current) video.current.srcObject = stream;
  }, [stream]);
  return (
    <video
      ref={video}
      autoPlay
      muted
      playsInline
      aria-hidden
      style={{
        position: 'absolute',
        inset: 0,
        width: '100%',
        height: '100%',
        objectFit: 'cover',
        transform: mirrored ? 'scaleX(-1)' : undefined,
      }}
    />
  );
}
