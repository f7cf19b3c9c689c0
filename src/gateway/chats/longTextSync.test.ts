import { beforeEach, describe, expect, test } from 'vitest';
import { createFakeClock, type FakeClock } from '../../platform/doubles/clock';
import type { Frame } from '../../vocabulary/chat/outbox';
import { createPendingChanges, type PendingChanges } from '../pendingChanges';
import { EMPTY_LONG_TEXT, failed, requested, seeded } from './longTextCache';
import { createLongTextSync, type LongTextSync } from './longTextSync';

const DM = 'dm:ann';
const REQUEST = { type: 'message-full-req', ref: DM, messageId: 'm' };

let clock: FakeClock;
let sent: Frame[];
let live: boolean | Promise<boolean>;
let sync: LongTextSync;
let pendingChanges: PendingChanges;

beforeEach(() => {
  clock = createFakeClock();
  sent = [];
  live = true;
  pendingChanges = createPendingChanges();
  sync = createLongTextSync({
    clock,
    awaitLive: async () => live,
    send: (frame) => sent.push(frame) > 0,
    pendingChanges,
  });
});

const answer = (editedAt: number, body: string) =>
  sync.handle({ type: 'message-full', messageId: 'm', editedAt, body });

describe('fetching a full text', () => {
  test('asks once for all who want it, and again for a newer version', async () => {
    const both = [sync.api.fetchFull(DM, 'm'), sync.api.fetchFull(DM, 'm')];
    await clock.advance(0);
    expect(sent).toEqual([REQUEST]);
    answer(0, 'long');
    expect(await Promise.all(both)).toEqual(['long', 'long']);
    expect(await sync.api.fetchFull(DM, 'm')).toBe('long');
    void sync.api.fetchFull(DM, 'm', 5);
    await clock.advance(0);
    expect(sent).toEqual([REQUEST, REQUEST]);
    expect(sync.api.fullText('m')).toBeNull();
  });

  test.each<[string, () => void]>([
    ['no connection', () => (live = false)],
    ['a silent server', () => {}],
    ['a deletion', () => clock.setTimer(1, () => sync.handle({ type: 'group-deleted', messageId: 'm' }))],
    ['a sign-out', () => clock.setTimer(1, () => sync.reset())],
  ])('ends without a text after %s', async (_, prepare) => {
    prepare();
    const text = sync.api.fetchFull(DM, 'm');
    await clock.advance(15_000);
    expect(await text).toBeNull();
    expect(clock.pending).toBe(0);
  });

  test('asks again when told to, three times at most', async () => {
    const later = (retryAfterMs?: number) =>
      sync.handle({ type: 'message-full-unavailable', messageId: 'm', reason: 'retry', retryAfterMs });
    const text = sync.api.fetchFull(DM, 'm');
    await clock.advance(0);
    later(500);
    await clock.advance(499);
    expect(sent).toHaveLength(1);
    await clock.advance(1);
    expect(sent).toHaveLength(2);
    later();
    await clock.advance(1000);
    expect(sent).toHaveLength(3);
    later();
    expect(await text).toBeNull();
    expect(sync.api.status('m')).toBe('failed');
  });

  test('takes a late answer, but none for a message that is gone', async () => {
    sync.api.request(DM, 'm');
    await clock.advance(15_000);
    expect(sync.api.status('m')).toBe('failed');
    answer(0, 'late');
    expect(sync.api.fullText('m')).toBe('late');
    sync.handle({ type: 'dm-deleted', messageId: 'm' });
    answer(0, 'later');
    expect(sync.api.status('m')).toBe('idle');
  });

  test('is answered by a body seeded while it waits for the connection', async () => {
    let connect = (_: boolean) => {};
    live = new Promise((resolve) => (connect = resolve));
    const text = sync.api.fetchFull(DM, 'm');
    sync.api.seed(DM, 'm', 0, 'known');
    connect(true);
    expect(await text).toBe('known');
    await clock.advance(0);
    expect(sent).toEqual([]);
  });
});

test('an edit drops the bodies it replaces, and what was asked for before it counts as old', async () => {
  const edit = (editedAt: number) => sync.handle({ type: 'channel-edited', messageId: 'm', editedAt });
  sync.api.seed(DM, 'm', 5, 'five');
  edit(5);
  expect(sync.api.cachedVersion('m')).toBe(5);
  edit(6);
  expect(sync.api.cachedVersion('m')).toBeNull();
  const text = sync.api.fetchFull(DM, 'm', 6);
  edit(7);
  answer(6, 'six');
  expect(await text).toBe('six');
  expect([sync.api.status('m', 6), sync.api.status('m', 7)]).toEqual(['ready', 'idle']);
});

test('an edit is awaited until the server has heard of it', () => {
  const isAwaited = () => ['m', 'other'].map(sync.api.awaitsEdit);
  pendingChanges.set([{ type: 'group-edit', groupId: 'g', messageId: 'm', newBody: 'new', mentions: [] }]);
  expect(isAwaited()).toEqual([true, false]);
  pendingChanges.set([]);
  expect(isAwaited()).toEqual([false, false]);
});

test('a refused edit keeps its reason until it is cleared or the message goes', () => {
  const reject = () =>
    sync.handle({ type: 'message-edit-rejected', messageId: 'm', reason: 'stale', ref: '' });
  reject();
  expect(sync.api.editRejections.get('m')).toBe('stale');
  sync.api.clearEditRejection('m');
  expect(sync.api.editRejections.size).toBe(0);
  reject();
  sync.handle({ type: 'dm-deleted', messageId: 'm' });
  expect(sync.api.editRejections.size).toBe(0);
});

test('the cache holds twenty bodies, and beyond that only those on their way', () => {
  const ids = Array.from({ length: 20 }, (_, i) => `m${i}`);
  const ready = ids.reduce((cache, id) => seeded(cache, DM, id, 0, id), EMPTY_LONG_TEXT);
  const touched = seeded(ready, DM, 'm0', 0, 'again');
  expect([...requested(touched, DM, 'new', 0).keys()]).toEqual([...ids.slice(2), 'm0', 'new']);
  const loading = [...ids, 'new'].reduce((cache, id) => requested(cache, DM, id, 0), EMPTY_LONG_TEXT);
  expect(loading.size).toBe(21);
  expect([...failed(loading, 'm0').keys()]).toContain('m0');
});
