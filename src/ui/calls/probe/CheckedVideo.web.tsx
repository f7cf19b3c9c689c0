import { type Ref, useEffect, useImperativeHandle, useRef } from 'react';
import { pause, systemClock } from '../../../platform/clock';

const PLAY_MS = 2500;

interface VideoFindings {
  readonly status: string;
  readonly position: number;
  readonly width: number;
  readonly height: number;
}

export interface CheckedVideoHandle {
  /** Plays the video for a moment and returns what the player reports. */
  check(): Promise<VideoFindings>;
}

interface CheckedVideoProps {
  readonly ref: Ref<CheckedVideoHandle>;
  readonly file: Blob;
}

export function CheckedVideo({ ref, file }: CheckedVideoProps) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    const address = URL.createObjectURL(file);
    if (video.current) video.current.src = address;
    return () => URL.revokeObjectURL(address);
  }, [file]);
  useImperativeHandle(ref, () => ({
    async check() {
      const element = video.current!;
      // The status reports the failure.
      element.play().catch(() => {});
      await pause(systemClock, PLAY_MS);
      return {
        status: element.error
          ? 'error'
          : element.readyState >= element.HAVE_FUTURE_DATA
            ? 'readyToPlay'
            : 'loading',
        position: element.currentTime,
        width: element.videoWidth,
        height: element.videoHeight,
      };
    },
  }));
  return (
    <video ref={video} muted loop playsInline style={{ width: 192, height: 108, objectFit: 'contain' }} />
  );
}
