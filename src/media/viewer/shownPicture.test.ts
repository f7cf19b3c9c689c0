import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createListeners } from '../../platform/listeners';
import type { Attachment, MediaLoadOutcome, MediaRequestState } from '../../vocabulary/files/media';
import { type PictureManner, ShownPicture } from './shownPicture';

const attachment: Attachment = {
  mediaId: 'a',
  kind: 'image',
  mime: 'image/webp',
  name: 'a.webp',
  bytes: 4,
  sha256: 'a',
};
const MINUTE = 60_000;

/** A tile of a friend's picture, its server and its store. */
function start(manner: Partial<PictureManner> = {}, loads = true) {
  const clock = createFakeClock();
  const store = createListeners<void>();
  const keys = createListeners<readonly string[] | null>();
  const reconnects = createListeners<void>();
  let tellState: (mediaId: string, state: MediaRequestState) => void = () => {};
  let isLocal = false;
  let isGone = false;
  const ensure = vi.fn(async (): Promise<MediaLoadOutcome> => ({ outcome: 'retry' }));
  const requestMedia = vi.fn(async (): Promise<MediaRequestState> => 'waiting');
  const picture = new ShownPicture(
    { attachment, senderId: 'ann', conversationRef: 'dm:ann', messageId: 'm' },
    { loadsByItself: true, persists: true, ...manner },
    {
      client: {
        ensure,
        isLocal: () => isLocal,
        async fileOf() {
          isLocal = !isGone;
          return isLocal ? new Blob(['four']) : null;
        },
        loadsByItself: () => loads,
      },
      sync: {
        requestMedia,
        onKeysArrived: keys.add,
        onReconnect: reconnects.add,
        onRequestState(listener) {
          tellState = listener;
          return () => {};
        },
      },
      store: { ready: Promise.resolve(), subscribe: store.add },
      canRequest: () => true,
      clock,
    },
  );
  return {
    clock,
    picture,
    ensure,
    requestMedia,
    keys,
    reconnects,
    state: () => picture.get().state,
    /** The picture is in the store, however it came there. */
    arrive() {
      isLocal = true;
      store.call();
    },
    /** The browser deletes the picture, which the store notices only when it reads it. */
    lose() {
      isLocal = true;
      isGone = true;
    },
    tell: (state: MediaRequestState) => tellState('a', state),
  };
}

test('a picture is fetched by itself, and again after ever longer pauses', async () => {
  const { clock, picture, ensure, state, arrive, reconnects } = start();
  ensure.mockResolvedValueOnce({ outcome: 'retry', retryAfterMs: 90_000 });
  picture.start();
  expect(state()).toBe('loading');
  await clock.advance(MINUTE - 1);
  expect([state(), ensure.mock.calls.length]).toEqual(['retrying', 1]);
  await clock.advance(1 + 5000 + 15_000);
  expect([state(), ensure.mock.calls.length]).toEqual(['failed', 4]);

  // A new connection may bring the picture; after a damaged download nothing is tried until the person asks.
  ensure.mockResolvedValueOnce({ outcome: 'failed' });
  reconnects.call();
  await clock.advance(MINUTE);
  reconnects.call();
  expect([state(), ensure.mock.calls.length]).toEqual(['failed', 5]);

  arrive();
  await clock.advance(0);
  expect(picture.get()).toMatchObject({ state: 'ready', file: { size: 4 } });
});

test('no picture loads without a tap where that isn’t allowed, and a lightbox tries once for each tap', async () => {
  const stranger = start({}, false);
  stranger.picture.start();
  const { clock, picture, ensure, state } = start({ loadsByItself: false, persists: false });
  picture.start();
  await clock.advance(MINUTE);
  expect([state(), stranger.state(), ensure.mock.calls.length]).toEqual(['placeholder', 'placeholder', 0]);
  picture.load();
  await clock.advance(MINUTE);
  expect([state(), ensure.mock.calls.length]).toEqual(['failed', 1]);
});

test('a picture that the browser has deleted is fetched again, or offered where that needs a tap', async () => {
  for (const [loads, state] of [
    [true, 'loading'],
    [false, 'placeholder'],
  ] as const) {
    const tile = start({}, loads);
    tile.ensure.mockReturnValue(new Promise(() => {}));
    tile.lose();
    tile.picture.start();
    await tile.clock.advance(0);
    expect([tile.state(), tile.ensure.mock.calls.length]).toEqual([state, loads ? 1 : 0]);
  }
});

test('a missing key is waited for', async () => {
  const { clock, picture, ensure, state, keys } = start();
  ensure.mockResolvedValue({ outcome: 'need-key' });
  picture.start();
  await clock.advance(20_000 + MINUTE);
  expect([state(), ensure.mock.calls.length]).toEqual(['waiting-key', 3]);
  keys.call(['other']);
  keys.call(['a']);
  await clock.advance(0);
  expect([state(), ensure.mock.calls.length]).toEqual(['waiting-key', 4]);
});

test('an expired picture is brought back by another device, and looked for meanwhile', async () => {
  const { clock, picture, ensure, requestMedia, state, tell, reconnects } = start();
  ensure.mockResolvedValue({ outcome: 'expired' });
  picture.start();
  await clock.advance(0);
  void picture.request();
  void picture.request();
  expect([state(), picture.get().isAsking]).toEqual(['expired', true]);
  ensure.mockResolvedValue({ outcome: 'requested' });
  await clock.advance(20_000);
  expect([state(), requestMedia.mock.calls.length, ensure.mock.calls.length]).toEqual(['requested', 1, 2]);
  reconnects.call();
  await clock.advance(20_000 + 1000 * MINUTE);
  // Checks at once, then after 20 s, 1, 3 and 10 minutes, and no more.
  const looks = ensure.mock.calls.length;
  await clock.advance(1000 * MINUTE);
  expect([state(), ensure.mock.calls.length]).toEqual(['requested', looks]);

  tell('unservable');
  expect(state()).toBe('unservable');
  tell('waiting');
  expect(state()).toBe('requested');
  // Requested once more, it is looked for as at first, but only until the server gives up.
  await clock.advance(20_000);
  expect([state(), ensure.mock.calls.length]).toEqual(['requested', looks + 1]);
  tell('retry');
  await clock.advance(1000 * MINUTE);
  expect([state(), ensure.mock.calls.length]).toEqual(['expired', looks + 1]);
  tell('available');
  expect([state(), ensure.mock.calls.length]).toEqual(['loading', looks + 2]);
});

test('news from other devices change nothing for a picture that isn’t missing', async () => {
  const { picture, state, tell, ensure } = start({}, false);
  picture.start();
  for (const news of ['waiting', 'available', 'deleted'] as const) tell(news);
  expect([state(), ensure.mock.calls.length]).toEqual(['placeholder', 0]);
});

test('a tile that leaves the screen needs its picture no more, and begins anew when it is back', async () => {
  const { clock, picture, ensure, state } = start();
  const leave = picture.start();
  const signal = (ensure.mock.calls[0] as unknown[])[2] as AbortSignal;
  leave();
  expect(signal.aborted).toBe(true);
  await clock.advance(MINUTE);
  expect([ensure.mock.calls.length, clock.pending]).toEqual([1, 0]);
  picture.start();
  await clock.advance(0);
  expect([state(), ensure.mock.calls.length]).toEqual(['retrying', 2]);
});
