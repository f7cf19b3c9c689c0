import { expect, test } from 'vitest';
import { encodeQr, sharpQrSize } from './qrCode';

test('a code draws whole modules within its quiet zone', () => {
  const code = encodeQr('A')!;
  expect([code.moduleCount, code.viewBox]).toEqual([21, '-4 -4 29 29']);
  // The top left finder's first row.
  expect(code.path).toMatch(/^M0 0h1v1h-1zM1 0h1v1h-1z/);
  expect(sharpQrSize(code, 168)).toBe(145);
  expect(encodeQr('x'.repeat(5000))).toBe(null);
});
