import { expect, test } from 'vitest';
import { pixelsOf } from './pixels';

const fromHex = (hex: string) => new Blob([Buffer.from(hex.replace(/\s/g, ''), 'hex')]);
const GIF = '474946383961 0100 0100 80 00 00 000000 ffffff';

test('the size of a picture is read from every kind that is sent', async () => {
  for (const [what, hex, pixels] of [
    ['png', '89504e47 0d0a1a0a 0000000d 49484452 00000100 00000200 08060000', 256 * 512],
    ['gif', `${GIF} 2c 0000 0000 0001 0002 00`, 256 * 512],
    ['gif behind an extension', `${GIF} 21f9 04 00000000 00 2c 0000 0000 0001 0002 00`, 256 * 512],
    ['jpeg', 'ffd8 ffe0 0004 0000 ffff db 0003 00 ffc2 0011 08 0200 0100 03', 256 * 512],
    ['webp, lossy', '52494646 00000000 57454250 56503820 00000000 000000 9d012a 0001 0002', 256 * 512],
    ['webp, lossless', '52494646 00000000 57454250 5650384c 00000000 2f ff c0 7f 00 0000000000', 256 * 512],
    ['webp, extended', '52494646 00000000 57454250 56503858 0a000000 00000000 ff0000 ff0100', 256 * 512],
    ['cut off', '89504e47', null],
    ['png, the size not first', '89504e47 0d0a1a0a 0000000d 74455874 00000001 00000001 08060000', null],
    ['jpeg, a marker without a length', 'ffd8 ffd0 0002 ffc2 0011 08 0001 0001 03', null],
    ['jpeg, another one', 'ffd8 ff01 0002 ffc2 0011 08 0001 0001 03', null],
    ['something else', '3c737667 20202020 20202020 20202020', null],
    ['an endless row of nothing', `ffd8${'ffe00000'.repeat(9)}`, null],
  ] as const) {
    expect(await pixelsOf(fromHex(hex)), what).toBe(pixels);
  }
});
