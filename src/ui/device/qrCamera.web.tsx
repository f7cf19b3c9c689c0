import { useEffect, useRef } from 'react';
import { type Camera, openCamera } from '../../platform/capture/camera';
import { systemClock } from '../../platform/clock';
import { log } from '../../platform/log';
import { useLatest } from '../../state/hooks/useLatest';

const READ_EVERY_MS = 150;
/** Frames are scaled down to this width: enough for codes on screens and paper, and far less work. */
const READ_WIDTH = 640;

type Detector = { detect(source: ImageBitmapSource): Promise<{ rawValue: string }[]> };
type DetectorClass = {
  new (options: { formats: string[] }): Detector;
  getSupportedFormats(): Promise<string[]>;
};
type ReadCode = (canvas: HTMLCanvasElement) => Promise<string | undefined>;

async function createReader(): Promise<ReadCode> {
  const BuiltIn = (globalThis as { BarcodeDetector?: DetectorClass }).BarcodeDetector;
  // Some systems have `BarcodeDetector` but no decoder for it.
  const formats = await BuiltIn?.getSupportedFormats().catch((): string[] => []);
  if (BuiltIn && formats?.includes('qr_code')) {
    const detector = new BuiltIn({ formats: ['qr_code'] });
    return async (canvas) => (await detector.detect(canvas))[0]?.rawValue;
  }
  const { default: decode } = await import('qr/decode.js');
  return async (canvas) => {
    const picture = canvas.getContext('2d')?.getImageData(0, 0, canvas.width, canvas.height);
    // Throws if there is no code in the picture.
    return picture && decode(picture);
  };
}

interface QrCameraProps {
  readonly onCode: (text: string) => void;
  readonly onFail: (error: unknown) => void;
}

/** Fills its parent with the back camera's picture and reports every QR code it reads. */
export function QrCamera(props: QrCameraProps) {
  const video = useRef<HTMLVideoElement>(null);
  const latest = useLatest(props);

  useEffect(() => {
    let gone = false;
    let camera: Camera | undefined;
    let cancel = () => {};
    const canvas = document.createElement('canvas');

    const readFrame = async (read: ReadCode, from: HTMLVideoElement) => {
      if (from.videoWidth > 0) {
        canvas.width = Math.min(READ_WIDTH, from.videoWidth);
        canvas.height = Math.round((canvas.width * from.videoHeight) / from.videoWidth);
        canvas
          .getContext('2d', { willReadFrequently: true })
          ?.drawImage(from, 0, 0, canvas.width, canvas.height);
        const text = await read(canvas).catch(() => undefined);
        if (text && !gone) latest.current.onCode(text);
      }
      if (!gone) cancel = systemClock.setTimer(READ_EVERY_MS, () => readFrame(read, from));
    };

    const start = async () => {
      const [opened, read] = await Promise.all([
        openCamera('back').then((found) => {
          camera = found;
          // Unmounted while the camera was starting.
          if (gone) found.close();
          return found;
        }),
        createReader(),
      ]);
      const target = video.current;
      if (gone || !target) return;
      target.srcObject = opened.stream;
      await target.play();
      await readFrame(read, target);
    };
    start().catch((error) => {
      if (gone) return;
      log.warn('[scanner] camera failed', error);
      latest.current.onFail(error);
    });

    return () => {
      gone = true;
      cancel();
      camera?.close();
    };
  }, [latest]);

  return (
    <video
      ref={video}
      muted
      playsInline
      aria-hidden
      style={{ position: 'absolute', inset: 0, width: '100%', height: '100%', objectFit: 'cover' }}
    />
  );
}
