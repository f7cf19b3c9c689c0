import { expect, test } from 'vitest';
import { base64ToBytes, bytesToBase64 } from '../base64';
import {
  fitWithin,
  maxStoreBytesFor,
  mimeForExt,
  normalizeFileMime,
  parseQuarantineFileName,
  quarantineDue,
  quarantineFileName,
  safeFileName,
  safeName,
  unsentKeepsQuarantine,
  videoLook,
} from './mediaFiles';

const DAY = 86_400_000;

test('a file name from outside can neither leave its folder nor hide its type', () => {
  const cases: [string | undefined, string][] = [
    ['..', 'file'],
    [' \u202e ', 'file'],
    [undefined, 'file'],
    ['../..', '.._..'],
    ['a\u202efdp.exe', 'afdp.exe'],
    [`${'a'.repeat(200)}.pdf`, `${'a'.repeat(124)}.pdf`],
    ['b'.repeat(200), 'b'.repeat(128)],
  ];
  for (const [name, safe] of cases) expect(safeFileName(name)).toBe(safe);
  expect(safeName('a/b.jpeg', 'image/webp')).toBe('a_b.webp');
  expect(safeName('.png', 'image/png')).toBe('image.png');
});

test('invalid MIME types become the default', () => {
  expect(normalizeFileMime('Text/Plain; charset=utf-8')).toBe('text/plain');
  for (const mime of ['text', `a/${'b'.repeat(99)}`, null]) {
    expect(normalizeFileMime(mime)).toBe('application/octet-stream');
  }
  expect(mimeForExt('JPG')).toBe('image/jpeg');
  expect(maxStoreBytesFor('FILE')).toBe(4294967296);
});

test('a video keeps only the metadata that make sense', () => {
  expect(videoLook({ w: 0, h: 100, durationMs: 1500.5, blurhash: 'x'.repeat(41) })).toEqual({
    durationMs: 1501,
  });
  expect(videoLook({ w: 640.4, h: 360, durationMs: Number.NaN, blurhash: 'x' })).toEqual({
    w: 640,
    h: 360,
    blurhash: 'x',
  });
  expect(fitWithin(4000, 3000, 1600)).toEqual({ w: 1600, h: 1200 });
  expect(fitWithin(1, 5000, 100)).toEqual({ w: 1, h: 100 });
});

test('quarantine copies live seven days and are known by their names', () => {
  const now = 100 * DAY;
  const name = quarantineFileName('a_b-1', 'PNG', now) as string;
  expect(parseQuarantineFileName(name)).toEqual({ unsentAt: now, mediaId: 'a_b-1', ext: 'png' });
  for (const [id, ext, at] of [
    ['a', 'png', -1],
    ['a', 'png', 1.5],
    ['a.b', 'png', 1],
    ['a', 'bin', 1],
  ] as const) {
    expect(quarantineFileName(id, ext, at)).toBeUndefined();
  }
  const due: [string, boolean][] = [
    [`${now - 6 * DAY}_a.png`, false],
    [`${now - 7 * DAY}_a.png`, true],
    [`${now + 2 * DAY}_a.png`, true],
    ['notes.txt', true],
  ];
  for (const [file, gone] of due) expect(quarantineDue(file, now), file).toBe(gone);
});

test('only what somebody else unsent in a direct message is kept as evidence', () => {
  const notice = { scope: 'dm', fromUserId: 'other' };
  expect(unsentKeepsQuarantine(notice, 'me')).toBe(true);
  for (const other of [{ purge: true }, { scope: 'group' }, { fromUserId: 'me' }]) {
    expect(unsentKeepsQuarantine({ ...notice, ...other }, 'me')).toBe(false);
  }
});

test('base64 reads back what it wrote, with or without padding', () => {
  for (const bytes of [[], [255], [0, 254], [1, 2, 250]]) {
    const text = bytesToBase64(Uint8Array.from(bytes));
    expect(text.length % 4).toBe(0);
    for (const form of [text, text.replace(/=/g, '')]) expect([...base64ToBytes(form)!]).toEqual(bytes);
  }
  for (const bad of ['AAAAA', 'AA-A', 'AA A', 'A=AA', 7]) expect(base64ToBytes(bad)).toBeUndefined();
});
