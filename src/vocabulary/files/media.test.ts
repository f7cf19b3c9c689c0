import { expect, test } from 'vitest';
import {
  type Attachment,
  autoDownloadAllowed,
  flattenMediaHistory,
  gallerySections,
  knownMediaReason,
  knownUploadRefusedReason,
  mediaRetryDelayMs,
} from './media';
import {
  attachOverflowText,
  fileCardStateFor,
  formatVideoDuration,
  MEDIA_TILE_COPY,
  mediaTileStateFor,
  mediaUploadRefusedText,
} from './mediaTexts';

test('codes from a newer server read as the fallback of their list', () => {
  expect(knownMediaReason('gone')).toBe('retry');
  expect(knownUploadRefusedReason('banned')).toBe('denied');
});

test('own media load by themselves, other people’s only from friends', () => {
  const rule = { autoDownloadFromFriends: true, selfId: 'me', isFriend: (id: string) => id === 'friend' };
  expect(['me', 'friend', 'other'].map((senderId) => autoDownloadAllowed({ ...rule, senderId }))).toEqual([
    true,
    true,
    false,
  ]);
  expect(autoDownloadAllowed({ ...rule, senderId: 'me', autoDownloadFromFriends: false })).toBe(false);
});

test('a retry waits as long as the server asks, within reason, and ends after three', () => {
  const cases: [number, number | undefined, number | undefined][] = [
    [0, 120000, 60000],
    [0, 1000, 2000],
    [1, Number.NaN, 5000],
    [0, -5, 2000],
    [3, undefined, undefined],
  ];
  for (const [attempt, after, delay] of cases) expect(mediaRetryDelayMs(attempt, after)).toBe(delay);
});

test('the outcome of a load decides what a tile and a file card show', () => {
  expect(mediaTileStateFor('retry', false)).toBe('retrying');
  expect(mediaTileStateFor('retry', true)).toBe('failed');
  expect(mediaTileStateFor('expired', false)).toBe('expired');
  expect(fileCardStateFor('requested')).toBe('failed');
  expect(fileCardStateFor('cancelled')).toBe('idle');
  expect(MEDIA_TILE_COPY.placeholder.a11y('Image')).toBe('Load image');
});

test('a video’s length is rounded before it is split', () => {
  const cases: [number, string | undefined][] = [
    [3599600, '1:00:00'],
    [61000, '1:01'],
    [400, '0:00'],
    [0, undefined],
    [Number.NaN, undefined],
  ];
  for (const [ms, text] of cases) expect(formatVideoDuration(ms)).toBe(text);
});

test('a refused upload names the storage used only when the server told both numbers', () => {
  const mb = (bytes: number) => `${bytes} MB`;
  expect(mediaUploadRefusedText({ reason: 'quota', usedBytes: 4, quotaBytes: 5 }, mb)).toContain(
    'is full (4 MB of 5 MB used). Send as 1 day',
  );
  expect(mediaUploadRefusedText({ reason: 'quota', usedBytes: 4 }, mb)).toContain('is full. Send as 1 day');
  expect(attachOverflowText(true, 300e6)).toContain('up to 256 MB');
});

test('the gallery holds pictures of people who are not blocked, a section for each run of a month', () => {
  const att = (kind: string): Attachment => ({
    mediaId: kind,
    kind,
    mime: '',
    name: '',
    bytes: 1,
    sha256: '',
  });
  const item = (ts: number, fromUserId = 'a') => ({
    messageId: `m${ts}`,
    fromUserId,
    ts,
    attachments: [att('file'), att('image')],
  });
  const flat = flattenMediaHistory([item(10), item(11), item(12, 'b'), item(20), item(13)], new Set(['b']));
  const sections = gallerySections(flat, (ts) => `month ${Math.floor(ts / 10)}`);
  expect(sections.map((s) => [s.label, s.entries.map((e) => [e.index, e.entry.ts])])).toEqual([
    [
      'month 1',
      [
        [0, 10],
        [1, 11],
      ],
    ],
    ['month 2', [[2, 20]]],
    ['month 1', [[3, 13]]],
  ]);
});
