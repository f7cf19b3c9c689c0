import { expect, test } from 'vitest';
import type { PickPlaceholder } from '../../../media/send/picks';
import { placeholderLine, preparingText, uploadErrorText } from './trayTexts';

const pick = (name: string, more: Partial<PickPlaceholder> = {}): PickPlaceholder => ({
  id: name,
  kind: 'video',
  name,
  tooBig: false,
  ...more,
});

test.each<[readonly PickPlaceholder[], string]>([
  [[], 'Preparing…'],
  [[pick('a.mp4', { tooBig: true })], 'a.mp4 is too large to send from a phone'],
  [[pick('a', { tooBig: true }), pick('b', { tooBig: true })], '2 items are too large to send from a phone'],
  [[pick('a', { tooBig: true }), pick('b')], 'Preparing b'],
  [[pick('a', { shrinking: true })], 'Making a smaller. This can take a minute'],
  [[pick('a'), pick('b'), pick('c')], 'Preparing 3 items'],
])('the status while %j are in preparation', (placeholders, text) => {
  expect(preparingText(placeholders)).toBe(text);
});

test('the line of an attachment says what is known about it', () => {
  const lines = [{ tooBig: true }, { shrinking: true }, { bytes: 2048, durationMs: 65_000 }, {}];
  expect(lines.map((more) => placeholderLine(pick('a', more)))).toEqual([
    'Too large · over 64 MB',
    'Making it smaller — 720p…',
    '2 KB · 1:05',
    'Preparing…',
  ]);
});

test('a refused upload says why where the server told', () => {
  expect(uploadErrorText('refused', null)).toMatch(/^The server wouldn't take these attachments/);
  expect(uploadErrorText('refused', { reason: 'quota' })).toMatch(/^Your server storage is full/);
  expect([uploadErrorText(null, null), uploadErrorText('offline', null)]).toEqual([
    null,
    expect.stringContaining('try again in a moment'),
  ]);
});
