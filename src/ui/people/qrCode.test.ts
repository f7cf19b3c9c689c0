import { expect, test } from 'vitest';
import { encodeQr, sharpQrSize } from './qrCode';

test('a QR code has whole modules and a quiet zone around them', () => {
  const code = encodeQr('A')!;
  expect([code.moduleCount, code.viewBox]).toEqual([21, '-4 -4 29 29']);
  // The first row of the finder pattern at the top left.
  expect(code.path).toMatch(/^M0 0h1v1h-1zM1 0h1v1h-1z/);
  expect(sharpQrSize(code, 168)).toBe(145);
  expect(encodeQr('x'.repeat(5000))).toBe(null);
});
