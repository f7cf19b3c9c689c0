import { expect, test } from 'vitest';
import { buildLinkQrPayload, parseLinkQrPayload, type SecretDeviceLink } from './linkQr';

const secret: SecretDeviceLink = { sdId: 's'.repeat(22), aPub: 'a'.repeat(43), s: '_'.repeat(43) };
const plain = { url: 'https://chat.example', code: 'abc' };

test('a sign-in code reads back, with and without the part for the secret chats', () => {
  expect(buildLinkQrPayload({ ...plain, secret: { ...secret, v: 2 } })).toBe(
    `{"t":"rozerivu-link","v":1,"url":"https://chat.example","code":"abc","sx":{"sd":"${secret.sdId}","a":"${secret.aPub}","s":"${secret.s}","v":2}}`,
  );
  for (const payload of [plain, { ...plain, secret }, { ...plain, secret: { ...secret, v: 2 as const } }]) {
    expect(parseLinkQrPayload(buildLinkQrPayload(payload))).toEqual(payload);
  }
});

const sx = { sd: secret.sdId, a: secret.aPub, s: secret.s };
test.each([
  { ...sx, v: 1 },
  { ...sx, v: '2' },
  { ...sx, v: null },
  { ...sx, sd: 's' },
  { ...sx, a: '+'.repeat(43) },
  'sx',
  5,
  null,
])('a bad part for the secret chats is dropped, and the code still signs in: %j', (part) => {
  const text = JSON.stringify({ t: 'rozerivu-link', v: 1, ...plain, sx: part, more: 1 });
  expect(parseLinkQrPayload(text)).toEqual(plain);
});

test.each([{ v: 2 }, { t: 'other' }, { url: '' }, { code: '' }, { code: 5 }])(
  'is not taken for a sign-in code: %j',
  (changes) => {
    const text = JSON.stringify({ t: 'rozerivu-link', v: 1, ...plain, ...changes });
    expect([text, 'text', 'null'].map(parseLinkQrPayload)).toEqual([null, null, null]);
  },
);
