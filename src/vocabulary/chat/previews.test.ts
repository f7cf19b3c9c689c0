import { describe, expect, it } from 'vitest';
import type { Attachment } from '../files/media';
import type { ChatMessage } from './messages';
import { ATTACHMENT_PREVIEW, dmRowPreview, groupRowPreview, previewBody } from './previews';

const message = (more: Partial<ChatMessage>): ChatMessage => ({
  id: 'm',
  ts: 1,
  fromUserId: 'ann',
  body: '',
  ...more,
});
const attachments = [{ mediaId: 'x' } as Attachment];
const summary = { body: ' hi ', fromUserId: 'me' };
/** Whole, it hides nothing; cut off, it may be a spoiler. */
const either = `a || ${'b'.repeat(135)}`;
const mixed = `ה-frontend ב-production נפל, ${'x'.repeat(60)}`;

it('cuts a body after trimming, never through a character, and gives no spoiler away', () => {
  expect(previewBody('He is ||the gardener|| after all')).toBe('He is [spoiler] after all');
  expect(previewBody(`  ${'a'.repeat(200)}`)).toBe('a'.repeat(140));
  expect(previewBody(`${'a'.repeat(139)}🎲`)).toBe('a'.repeat(139));
});

it('describes a direct conversation by what is loaded, then by the summary, then by the count', () => {
  const line = (messages: ChatMessage[], unread = 0, last?: typeof summary, useLoaded = true) =>
    dmRowPreview(messages, 'me', unread, last, useLoaded);
  expect(line([message({ attachments })], 0, summary)).toBe(ATTACHMENT_PREVIEW);
  expect(line([message({ body: 'yo', fromUserId: 'me' })])).toBe('You: yo');
  expect(line([message({ body: 'yo' })], 0, summary, false)).toBe('You: hi');
  expect(line([message({ body: either })])).toBe(either);
  expect(line([], 0, { ...summary, body: either })).toBe('You: a [spoiler]');
  expect([0, 1, 5].map((n) => line([], n))).toEqual(['', '1 new message', '5 new messages']);
});

describe('a group is described', () => {
  const group = { members: [{ userId: 'ann', displayName: 'Ann' }] };
  const line = (messages: ChatMessage[], last?: typeof summary, blocked: string[] = []) =>
    groupRowPreview(group, messages, 'me', last, new Set(blocked), true);
  it.each([
    ['by a started call', line([message({ kind: 'call' })]), 'Ann started a group call'],
    ['without a blocked sender', line([message({ attachments })], summary, ['ann']), 'Blocked message'],
    ['with someone who left', line([message({ body: 'x', fromUserId: 'bob' })]), 'Someone: x'],
    ['by its summary', line([], summary), 'You: hi'],
    ['without a spoiler that was cut', line([], { ...summary, body: either }), 'You: a [spoiler]'],
    [
      'from the side of its first letter, if it is short',
      line([message({ body: 'OK שלום' })]),
      '\u200e\u2068Ann\u2069: OK שלום',
    ],
    [
      'from the side of its first letter, if it is long and mixed',
      line([message({ body: mixed })]),
      `\u200f\u2068Ann\u2069: ${mixed}`,
    ],
    ['by its size', line([]), '1 member'],
  ])('%s', (_, actual, expected) => {
    expect(actual).toBe(expected);
  });
});
