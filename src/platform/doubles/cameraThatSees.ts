import encode from 'qr';

/** A camera stream that shows a QR code. */
export function cameraThatSees(text: string): MediaStream {
  const data = encode(text, 'raw', { border: 4 });
  const size = data.length;
  const canvas = document.createElement('canvas');
  canvas.width = 640;
  canvas.height = 480;
  const context = canvas.getContext('2d')!;
  const draw = () => {
    context.fillStyle = '#777';
    context.fillRect(0, 0, 640, 480);
    for (const [y, row] of data.entries()) {
      for (const [x, dark] of row.entries()) {
        context.fillStyle = dark ? '#000' : '#fff';
        context.fillRect(200 + (x * 240) / size, 120 + (y * 240) / size, 240 / size + 1, 240 / size + 1);
      }
    }
  };
  draw();
  const stream = canvas.captureStream(20);
  const timer = setInterval(() => (stream.active ? draw() : clearInterval(timer)), 50);
  return stream;
}
