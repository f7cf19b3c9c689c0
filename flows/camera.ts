import type { Locator, Page } from 'playwright-core';
import encode from 'qr';

/** Shows a picture to the phone's camera, the next time the app opens it. */
async function showToCamera(page: Page, pictureUrl: string): Promise<void> {
  await page.context().grantPermissions(['camera']);
  await page.evaluate(async (url) => {
    const picture = new Image();
    picture.src = url;
    await picture.decode();
    const canvas = document.createElement('canvas');
    canvas.width = canvas.height = 600;
    const pen = canvas.getContext('2d')!;
    const draw = () => pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
    pen.imageSmoothingEnabled = false;
    // The code itself has no background.
    pen.fillStyle = 'white';
    pen.fillRect(0, 0, canvas.width, canvas.height);
    draw();
    // The stream gives a new frame only when the canvas is drawn again.
    setInterval(draw, 100);
    navigator.mediaDevices.getUserMedia = async () => canvas.captureStream();
  }, pictureUrl);
}

/** Holds a QR code in front of the phone's camera. */
export const holdUpCode = (page: Page, text: string): Promise<void> =>
  showToCamera(page, `data:image/svg+xml,${encodeURIComponent(encode(text, 'svg', { border: 4 }))}`);

/** Holds another phone in front of the camera, with a code on its screen. */
export async function holdUpPhone(page: Page, code: Locator): Promise<void> {
  const picture = await code.screenshot();
  await showToCamera(page, `data:image/png;base64,${picture.toString('base64')}`);
}
