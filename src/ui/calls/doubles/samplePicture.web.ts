import type { MediaTracks } from '../../../platform/capture/mediaStreams';

/** A moving video in one colour, in place of a camera's. */
export function samplePicture(color: string, width = 640, height = 360): MediaTracks {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const drawing = canvas.getContext('2d')!;
  let x = 0;
  const draw = () => {
    drawing.fillStyle = color;
    drawing.fillRect(0, 0, width, height);
    drawing.fillStyle = 'white';
    x = (x + 4) % width;
    drawing.fillRect(x, height / 2, 40, 40);
    if (stream.getTracks().some(({ readyState }) => readyState === 'live')) requestAnimationFrame(draw);
  };
  const stream = canvas.captureStream(10);
  draw();
  return stream;
}
