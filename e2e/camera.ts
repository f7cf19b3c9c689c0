import type { Page } from 'playwright-core';
import { encode } from 'uqr';

/** Holds a QR code in front of the phone's camera, for the next time the app opens it. */
export async function holdUpCode(page: Page, text: string): Promise<void> {
  await page.context().grantPermissions(['camera']);
  await page.evaluate(
    (rows) => {
      const canvas = document.createElement('canvas');
      const dot = Math.floor(600 / rows.length);
      canvas.width = canvas.height = rows.length * dot;
      const pen = canvas.getContext('2d')!;
      const draw = () => {
        pen.fillStyle = 'white';
        pen.fillRect(0, 0, canvas.width, canvas.height);
        pen.fillStyle = 'black';
        for (const [y, row] of rows.entries())
          for (const [x, dark] of row.entries()) if (dark) pen.fillRect(x * dot, y * dot, dot, dot);
      };
      draw();
      // A stream only moves on when its picture is drawn again.
      setInterval(draw, 100);
      navigator.mediaDevices.getUserMedia = async () => canvas.captureStream();
    },
    encode(text, { border: 4 }).data,
  );
}
