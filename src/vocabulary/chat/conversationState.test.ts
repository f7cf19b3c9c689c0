import { describe, expect, it } from 'vitest';
import {
  applyEditedFrame,
  applyPinnedDelta,
  applyPinsListDelta,
  badgesAfterRead,
  clampMentionUnread,
  isMentionOf,
  lockoutAnswerExpired,
  lowerCount,
  withoutMemberPreviews,
} from './conversationState';
import type { ChatMessage } from './messages';

const message = (id: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  ts: 1,
  fromUserId: 'ann',
  body: id,
  ...more,
});

describe('counters', () => {
  it('never hold more mentions than unread messages', () => {
    const mentions = new Map([
      ['a', 3],
      ['b', 2],
    ]);
    expect(clampMentionUnread(new Map([['a', 1]]), mentions)).toEqual(new Map([['a', 1]]));
    expect(
      clampMentionUnread(
        new Map([
          ['a', 3],
          ['b', 9],
        ]),
        mentions,
      ),
    ).toBe(mentions);
    expect(badgesAfterRead({ unread: 3, mentionUnread: 7 })).toEqual({ unread: 3, mention: 3 });
    expect(badgesAfterRead({ mentionUnread: 7 })).toEqual({ unread: 0, mention: 0 });
  });

  it('are lowered by the server but never raised', () => {
    const counts = new Map([['a', 2]]);
    expect(lowerCount(counts, 'a', 5)).toBe(counts);
    expect(lowerCount(counts, 'a', undefined)).toBe(counts);
    expect(lowerCount(counts, 'a', 0)).toEqual(new Map());
  });
});

it.each<[string, Partial<ChatMessage>, boolean]>([
  ['a mention', { mentions: [{ userId: 'me', name: 'Me' }] }, true],
  ['a bot of my id', { mentions: [{ userId: 'me', name: 'Me', kind: 'bot' }] }, false],
  ['my own mention of me', { fromUserId: 'me', mentions: [{ userId: 'me', name: 'Me' }] }, false],
  ['a reply to me', { replyTo: { id: 'x', fromUserId: 'me' } }, true],
])('%s: mentions me is %s', (_, more, expected) => {
  expect(isMentionOf(message('m', more), 'me')).toBe(expected);
});

it('an edit replaces the length always, and the mentions only when it names them', () => {
  const mentions = [{ userId: 'me', name: 'Me' }];
  const long = message('m', { fullLen: 9000, mentions });
  const edit = { messageId: 'm', body: 'new', editedAt: 5 };
  expect(applyEditedFrame(long, edit)).toEqual(message('m', { body: 'new', editedAt: 5, mentions }));
  expect(applyEditedFrame(long, { ...edit, mentions: [] })).toEqual(
    message('m', { body: 'new', editedAt: 5 }),
  );
});

it('a pin moves through the window and the list, and a repeat changes neither', () => {
  const window = [message('a'), message('b')];
  const pinned = applyPinnedDelta(window, 'b', true, 50, 'ann')!;
  expect(pinned).toEqual([message('a'), message('b', { pinnedAt: 50, pinnedBy: 'ann' })]);
  expect(applyPinnedDelta(pinned, 'b', true, 50, 'ann')).toBe(pinned);
  expect(applyPinnedDelta(pinned, 'b', false)).toEqual(window);
  expect(applyPinnedDelta(window, 'b', false)).toBe(window);

  const old = [message('z', { pinnedAt: 10 })];
  const list = applyPinsListDelta(old, 'b', true, pinned[1]);
  expect(list.map((m) => m.id)).toEqual(['b', 'z']);
  expect(applyPinsListDelta(list, 'b', true, pinned[1])).toBe(list);
  expect(applyPinsListDelta(list, 'c', true)).toBe(list);
  expect(applyPinsListDelta(list, 'c', false)).toBe(list);
  expect(applyPinsListDelta(list, 'b', false)).toEqual(old);
});

it('invite answers go once they stop being true', () => {
  const previews = new Map([
    ['X', { reason: 'already-member', communityId: 'c' }],
    ['V', { valid: true, communityId: 'c' }],
    ['Y', { reason: 'locked-out', communityId: 'c', lockedUntil: 100 }],
  ]);
  expect([...withoutMemberPreviews(previews, (id) => id === 'c').keys()]).toEqual(['Y']);
  expect(withoutMemberPreviews(previews, () => false)).toBe(previews);
  expect([99, 100].map((now) => lockoutAnswerExpired(previews.get('Y')!, now))).toEqual([false, true]);
});
