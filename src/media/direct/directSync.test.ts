import { beforeEach, expect, test, vi } from 'vitest';
import type { Frame } from '../../gateway/contracts';
import { createFakeClock } from '../../platform/doubles/clock';
import { createListeners } from '../../platform/listeners';
import type { DirectFailure, DirectHost } from './directHost';
import { createDirectSync } from './directSync';
import { directCountdownUntil } from './directViews';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const item = {
  mediaId: 'a',
  kind: 'image',
  mime: 'image/webp',
  bytes: 1000,
  sha256: 'ab'.repeat(32),
  senderId: 'ben',
};

function setUp() {
  const clock = createFakeClock();
  const sent: Frame[] = [];
  const stored = new Set<string>();
  const runs = new Map<
    string,
    { report(fraction: number): void; end(failure: DirectFailure | null): void; kept?: boolean }
  >();
  const kept = new Map<string, number>();
  const dropped: string[] = [];
  const cleared = createListeners<void>();
  let obstacle: ReturnType<DirectHost['obstacleTo']> = null;
  const open: DirectHost['openSend'] = ({ roomId }, report) => {
    const run = { report, end: (_: DirectFailure | null) => {}, kept: undefined as boolean | undefined };
    const ended = new Promise<DirectFailure | null>((resolve) => {
      run.end = resolve;
    });
    runs.set(roomId, run);
    return {
      ended,
      close({ keep }) {
        run.kept = keep;
      },
    };
  };
  const sync = createDirectSync({
    clock,
    send: (frame) => sent.push(frame) > 0,
    host: {
      hasLocal: async ({ mediaId }) => stored.has(mediaId),
      obstacleTo: () => obstacle,
      openSend: open,
      openReceive: open,
      keptFraction: (mediaId) => kept.get(mediaId) ?? null,
      discardPartial: (mediaId) => dropped.push(mediaId),
      onPartialsCleared: cleared.add,
    },
  });
  let rooms = 0;
  const say = async (type: string, fields: object) => {
    sync.handle(sync.frames[type]!({ type, ...fields }) as Frame);
    await clock.advance(0);
  };
  return {
    clock,
    stored,
    kept,
    dropped,
    cleared,
    runs,
    api: sync.api,
    sync,
    say,
    forbid(reason: typeof obstacle) {
      obstacle = reason;
    },
    /** Plays the server bringing this device together with another; gives the room id. */
    async meet(fields: object = {}) {
      const roomId = `room ${++rooms}`;
      await say('media-session', { ...item, role: 'receive', roomId, ...fields });
      return roomId;
    },
    signIn: () => say('auth-ok', { self: { id: 'me', displayName: 'Me' } }),
    outcomes: () =>
      sent
        .splice(0)
        .filter(({ type }) => type === 'media-direct-done')
        .map(({ outcome }) => outcome),
    asked: () => sent.splice(0).filter(({ type }) => type === 'media-direct-status-req'),
    view: () => sync.api.directView('a'),
  };
}

test('a friend’s picture comes by itself, a file or a stranger’s picture when it is asked for', async () => {
  const { api, meet, outcomes, view, runs, stored } = setUp();
  await meet();
  expect([outcomes(), view().state]).toEqual([['failed'], 'waiting']);
  api.setDirectAutoAccept(({ senderId }) => senderId === 'ben');
  await meet({ senderId: 'stranger' });
  await meet({ kind: 'file' });
  expect([outcomes(), view().state, runs.size]).toEqual([['declined', 'declined'], 'tap', 0]);

  const roomId = await meet({ kind: 'file', requested: true });
  await meet({ roomId });
  runs.get(roomId)!.report(0.5);
  expect(view()).toMatchObject({ state: 'sending', progress: 0.5 });
  runs.get(roomId)!.end(null);
  await expect.poll(outcomes).toEqual(['delivered']);
  expect(view()).toMatchObject({ state: 'delivered', progress: null });
  stored.add('a');
  await meet();
  expect([outcomes(), runs.size]).toEqual([['delivered'], 1]);
});

test('right after the sign-in an offered item waits until friends are known, unless its session has ended by then', async () => {
  const { api, clock, meet, say, signIn, outcomes, runs } = setUp();
  await signIn();
  await meet();
  const ended = await meet();
  await say('media-session-end', { roomId: ended, mediaId: 'a' });
  api.setDirectAutoAccept(() => true);
  await clock.advance(2500);
  expect([outcomes(), [...runs.keys()]]).toEqual([[], ['room 1']]);
});

test('a failed receive says why and counts down, and goes on when the server says so', async () => {
  const { api, clock, kept, cleared, meet, say, outcomes, runs, view } = setUp();
  api.setDirectAutoAccept(() => true);
  const roomId = await meet();
  kept.set('a', 0.4);
  runs.get(roomId)!.end('connection');
  await clock.advance(0);
  expect(outcomes()).toEqual(['failed']);
  expect(view()).toMatchObject({
    state: 'waiting',
    failed: true,
    failReason: null,
    retryAt: null,
    pausedAt: 0.4,
  });
  await say('media-session-end', {
    roomId,
    mediaId: 'a',
    reason: 'left',
    retryInMs: 900_000,
    holderOwn: true,
  });
  expect(view()).toMatchObject({ failReason: 'left', failOwn: true, retryAt: clock.now() + 600_000 });
  // Nobody knows when a device that has left comes back.
  expect(directCountdownUntil(view())).toBeNull();
  await clock.advance(609_999);
  expect(view().failed).toBe(true);
  await clock.advance(1);
  expect(view()).toMatchObject({ failed: false, failReason: null, pausedAt: 0.4 });
  cleared.call();
  expect(view().pausedAt).toBeNull();

  const next = await meet();
  await say('media-session-end', { roomId: next, mediaId: 'a', reason: 'failed', retryInMs: -5 });
  expect([runs.get(next)!.kept, directCountdownUntil(view())]).toEqual([true, clock.now()]);
});

test('what this device can’t keep is not fetched again and again', async () => {
  const { api, meet, forbid, outcomes, runs, view, clock } = setUp();
  api.setDirectAutoAccept(() => true);
  runs.get(await meet())!.end('hash-mismatch');
  await clock.advance(0);
  await meet();
  expect([outcomes(), view().state, runs.size]).toEqual([['failed', 'declined'], 'tap', 1]);
  await meet({ requested: true });
  expect(runs.size).toBe(2);
  forbid('too-large');
  await meet({ requested: true });
  expect([outcomes(), view().state, runs.size]).toEqual([['declined'], 'phone-too-large', 2]);
  for (const odd of [{ sha256: '' }, { bytes: 0 }, { mediaId: '../a' }]) await meet(odd);
  expect([outcomes(), runs.size]).toEqual([['failed', 'failed', 'failed'], 2]);
});

test('the sender sees how far the slowest receiver is, and where it stopped', async () => {
  const { stored, meet, signIn, outcomes, runs, view, say } = setUp();
  await meet({ role: 'send' });
  expect(outcomes()).toEqual(['gone']);
  stored.add('a');
  const [friend, tablet] = [
    await meet({ role: 'send', toOwn: false }),
    await meet({ role: 'send', toOwn: true }),
  ];
  runs.get(friend)!.report(0.3);
  runs.get(tablet)!.report(0.6);
  expect(view().serving).toBe(0.3);
  await signIn();
  expect([runs.get(friend)!.kept, view()]).toMatchObject([true, { progress: null }]);
  const again = await meet({ role: 'send', toOwn: false });
  runs.get(again)!.report(0.7);
  runs.get(again)!.end('connection');
  await expect.poll(outcomes).toEqual(['failed']);
  expect(view()).toMatchObject({ serving: null, sendPausedAt: 0.7 });
  await say('media-direct-state', {
    mediaId: 'a',
    state: 'delivered',
    delivery: [{ userId: 'ben', delivered: true }],
  });
  expect(view().sendPausedAt).toBeNull();
});

test('screens that show an item learn how it stands, and again after each break', async () => {
  const { api, clock, say, signIn, asked, view } = setUp();
  const heard: string[] = [];
  api.onDirect((mediaId) => heard.push(mediaId));
  const ids = Array.from({ length: 60 }, (_, i) => `m${i}`);
  const leave = ids.map((id) => api.watchDirect(id, 'dm:ben'));
  api.watchDirect('m0', 'dm:ben');
  api.watchDirect('a', 'group:g');
  await clock.advance(0);
  expect(asked()).toMatchObject([
    { conversationRef: 'dm:ben', mediaIds: ids.slice(0, 50) },
    { conversationRef: 'dm:ben', mediaIds: ids.slice(50) },
    { conversationRef: 'group:g', mediaIds: ['a'] },
  ]);
  await say('media-direct-state', { mediaId: 'a', state: 'from the future' });
  expect([view().state, heard]).toEqual(['retry', ['a']]);
  for (const stop of leave) stop();
  await signIn();
  await clock.advance(0);
  expect(asked()).toMatchObject([{ mediaIds: ['m0'] }, { mediaIds: ['a'] }]);
});

test('a deleted message ends its transfers and leaves nothing behind', async () => {
  const { api, meet, say, outcomes, runs, dropped, view, sync } = setUp();
  api.setDirectAutoAccept(() => true);
  const roomId = await meet();
  await say('dm-deleted', { withUserId: 'ben', messageId: 'm', mediaIds: ['a'] });
  expect([runs.get(roomId)!.kept, dropped, view().state]).toEqual([false, ['a'], 'deleted']);
  await meet();
  expect([outcomes(), runs.size]).toEqual([[], 1]);
  sync.reset();
  expect(view()).toEqual({ progress: null });
});
