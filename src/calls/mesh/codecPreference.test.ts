import { expect, test } from 'vitest';
import { orderVideoCodecsPreferringH264 } from './codecPreference';

test.each([
  ['VP8 rtx h264 VP9 H264', 'h264 H264 VP8 rtx VP9'],
  ['H264', 'H264'],
  ['VP8 H265', undefined],
  ['', undefined],
])('of %s the order is %s', (given, wanted) => {
  const codecs = given.split(' ').map((name) => ({ mimeType: `video/${name}` }));
  const order = orderVideoCodecsPreferringH264(codecs);
  expect(order?.map(({ mimeType }) => mimeType.slice(6)).join(' ')).toBe(wanted);
});
