import { beforeEach, expect, test } from 'vitest';
import { createFakeClock, type FakeClock } from '../../platform/doubles/clock';
import type { Frame } from '../../vocabulary/chat/outbox';
import { createSearchSync, type SearchSync } from './searchSync';

let clock: FakeClock;
let sent: Frame[];
let live: boolean;
let sync: SearchSync;

beforeEach(() => {
  clock = createFakeClock();
  sent = [];
  live = true;
  sync = createSearchSync({ clock, awaitLive: async () => live, send: (frame) => sent.push(frame) > 0 });
});

const found = { messageId: 'm', fromId: 'ann', body: 'Hello', ts: 1 };
const hit = { ...found, place: { kind: 'dm', id: 'ann' } };
const answer = (query: string) =>
  sync.handle({
    type: 'message-search-result',
    query,
    hits: [{ ...found, conv: 'dm:ann' }],
    truncated: true,
  });

test('only the answer to the latest search is taken', async () => {
  void sync.api.search('first');
  void sync.api.search('  Hello ');
  await clock.advance(0);
  expect(sent).toEqual([{ type: 'message-search-req', query: 'Hello' }]);
  answer('first');
  answer('hello');
  expect(sync.api).toMatchObject({ query: 'Hello', results: null, status: 'searching' });
  answer('Hello');
  expect(sync.api).toMatchObject({ results: [hit], truncated: true, status: 'done' });
  void sync.api.search('more');
  expect(sync.api).toMatchObject({ results: [hit], status: 'searching' });
  void sync.api.search(' m ');
  await clock.advance(0);
  expect(sync.api).toMatchObject({ query: 'm', results: null, truncated: false, status: 'idle' });
  expect([sent.length, clock.pending]).toEqual([1, 0]);
});

test('results follow edits and deletions, and are asked for again after a reconnect', async () => {
  const at = (messageId: string, conv: string, ts = 5) => ({ ...found, messageId, conv, ts });
  const hits = [
    at('a', 'dm:ann'),
    at('b', 'group:g'),
    at('c', 'chan:h'),
    at('d', 'chan:h', 9),
    at('e', 'chan:i'),
  ];
  const shown = () => sync.api.results?.map(({ messageId, body }) => `${messageId} ${body}`);
  void sync.api.search('Hello');
  await clock.advance(0);
  sync.handle({ type: 'message-search-result', query: 'Hello', hits, truncated: false });
  const before = sync.api.results;
  sync.handle({ type: 'group-deleted', groupId: 'g', messageId: 'other' });
  expect(sync.api.results).toBe(before);

  sync.handle({ type: 'group-deleted', groupId: 'g', messageId: 'b' });
  sync.handle({ type: 'dm-edited', messageId: 'a', body: 'Goodbye', editedAt: 6 });
  sync.handle({ type: 'channel-pruned', channelId: 'h', before: 9 });
  expect(shown()).toEqual(['a Goodbye', 'd Hello', 'e Hello']);

  sync.handle({ type: 'auth-ok' });
  expect(sent).toHaveLength(2);
  expect([sync.api.status, shown()?.length]).toEqual(['done', 3]);
  sync.handle({ type: 'message-search-result', query: 'Hello', hits: hits.slice(3), truncated: false });
  expect(shown()).toEqual(['d Hello', 'e Hello']);
  sync.api.clearSearch();
  sync.handle({ type: 'auth-ok' });
  expect(sent).toHaveLength(2);
});

test('a search without a connection or an answer says so, and goes on with the next connection', async () => {
  live = false;
  await sync.api.search('Hello');
  expect([sync.api.status, sent.length]).toEqual(['unreachable', 0]);
  live = true;
  sync.handle({ type: 'auth-ok' });
  await clock.advance(0);
  expect([sync.api.status, sent.length]).toEqual(['searching', 1]);
  await clock.advance(11_999);
  expect(sync.api.status).toBe('searching');
  await clock.advance(1);
  expect(sync.api.status).toBe('unreachable');
  answer('Hello');
  expect(sync.api.results).toBeNull();
});
