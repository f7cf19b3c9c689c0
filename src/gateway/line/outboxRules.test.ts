import { expect, test } from 'vitest';
import { MAX_FRAME_BYTES } from '../../vocabulary/limits';
import { aiSends } from '../ai/sends';
import { dmSends } from '../chats/sends';
import { friendSends } from '../people/sends';
import { SentFrames } from './sentFrames';

const sentFrames = new SentFrames(aiSends, dmSends, friendSends);

import { dedupeOutbox, frameText, requestKey, roomFor, splitExpiredOutbox } from './outboxRules';

test('the size limit counts bytes, not characters', () => {
  const room = MAX_FRAME_BYTES - JSON.stringify({ type: 'dm-send', body: '' }).length;
  const fits = (body: string) => frameText({ type: 'dm-send', body }) !== null;
  expect([fits('a'.repeat(room)), fits('a'.repeat(room + 1))]).toEqual([true, false]);
  expect([fits('é'.repeat(room / 2)), fits('é'.repeat(room / 2 + 1))]).toEqual([true, false]);
});

test('entries a day old, from five minutes ahead or without a date leave the outbox', () => {
  const now = 1e12;
  const ages = [864e5 - 1, 864e5, -299_999, -300_000, Number.NaN];
  const entries = ages.map((age) => ({ msg: { type: 'dm-send' }, queuedAt: now - age }));
  expect(splitExpiredOutbox(entries, now)).toEqual({
    kept: [entries[0], entries[2]],
    dropped: [entries[1], entries[3], entries[4]],
  });
});

test('requests and read marks make room first, what a person wrote or shut out last', () => {
  const types = [
    'ai-token-revoke',
    'block-user',
    'dm-send',
    'dm-react',
    'dm-read',
    'group-edit',
    'profile-request',
    'group-history-req',
  ];
  const entries = types.map((type) => ({ msg: { type }, queuedAt: 1 }));
  const gone = (most: number) => roomFor(entries, most, sentFrames).map(({ msg }) => msg.type);
  expect(gone(8)).toEqual([]);
  expect(gone(4)).toEqual(['dm-read', 'profile-request', 'group-history-req', 'dm-react']);
  expect(gone(1).slice(4)).toEqual(['block-user', 'dm-send', 'group-edit']);
});

test('only requests collapse, whatever the order of their fields', () => {
  const request = { type: 'dm-history-req', withUserId: 'u1', before: undefined };
  const same = { withUserId: 'u1', type: 'dm-history-req' };
  const other = { ...same, before: 5 };
  const message = { type: 'dm-send', body: 'Hi' };
  expect(requestKey(request)).toBe(requestKey(same));
  const entries = [request, message, same, other, message].map((msg) => ({ msg, queuedAt: 1 }));
  const { kept, collapsed } = dedupeOutbox(entries, sentFrames);
  expect([kept.map(({ msg }) => msg), collapsed]).toEqual([[request, message, other, message], 1]);
});
