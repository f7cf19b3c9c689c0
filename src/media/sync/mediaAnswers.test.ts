import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WrapError } from '../../e2e/errors';
import { startMediaSync } from '../doubles/mediaSync';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

const url = (fields: object = {}) => ({ mediaId: 'm', url: 'https://x', keyEnvelope: 'key', ...fields });
const types = (frames: readonly { type: string }[]) => frames.map(({ type }) => type);

test('a wrap that does not open is replaced once the server knows the key, and not before', async () => {
  const host = {
    ensure: async () => 'pub',
    unwrap: vi.fn(async () => {
      throw new WrapError('bad-wrap', 'no');
    }),
    rewrap: async () => '',
    unwrapEpoch: async () => null,
  };
  const { api, clock, deliver, take, connect } = startMediaSync({ deviceKeys: host });
  await connect();
  const outcome = async () => {
    const asked = api.requestUrl('m');
    await clock.advance(0);
    await deliver('media-url', { ...url(), expiresAt: clock.now() + 60_000, wrap: 'w', servedAs: 'r' });
    return asked;
  };
  // The first pictures of a new phone, whose key is still being registered.
  expect(await outcome()).toEqual({ ok: false, reason: 'retry' });
  expect(host.unwrap).not.toHaveBeenCalled();
  await connect({ deviceKeyId: 'k' });
  expect(await outcome()).toEqual({ ok: false, reason: 'retry' });
  expect(types(take())).not.toContain('media-key-bad');
  const arrived = vi.fn();
  api.onKeysArrived(arrived);
  await deliver('device-key-registered', { keyId: 'k' });
  expect(arrived).toHaveBeenCalledExactlyOnceWith(null);
  expect(await outcome()).toEqual({ ok: false, reason: 'need-key' });
  expect(take()).toContainEqual({ type: 'media-key-bad', mediaId: 'r' });
});

test('a device key that the secure store could not give is requested again when it is needed, unless the server refused it', async () => {
  const ensure = vi.fn(async (): Promise<string | null> => null);
  const notices = vi.fn();
  const { api, clock, deliver, take, connect } = startMediaSync({
    deviceKeys: { ensure, unwrap: async () => 'key', rewrap: async () => '', unwrapEpoch: async () => null },
    onMediaKeyNotice: notices,
  });
  const outcome = async () => {
    const asked = api.requestUrl('m');
    await clock.advance(0);
    await deliver('media-url', { ...url(), expiresAt: clock.now() + 60_000, wrap: 'w' });
    return asked;
  };
  await connect();
  expect(types(take())).not.toContain('device-key-register');
  ensure.mockResolvedValue('pub');
  expect(await outcome()).toEqual({ ok: false, reason: 'retry' });
  expect(take()).toContainEqual({ type: 'device-key-register', pub: 'pub', epochs: true, rerequest: true });
  await deliver('device-key-registered', { keyId: 'k' });
  expect(await outcome()).toMatchObject({ ok: true, keyEnvelope: 'key' });
  await connect();
  await deliver('device-key-registered', { refused: 'conflict' });
  expect(notices).toHaveBeenCalledExactlyOnceWith({ kind: 'conflict' });
  expect(await outcome()).toEqual({ ok: false, reason: 'key-unavailable' });
});

test('keys for other devices go out together, the first one ahead', async () => {
  const { clock, deliver, take, connect } = startMediaSync();
  await connect({ deviceKeyId: 'k' });
  take();
  const need = (mediaId: string) => ({ mediaId, ownWrap: mediaId, forKeyId: 'o', forPub: 'p' });
  const wrapped = (mediaId: string) => ({ mediaId, forKeyId: 'o', wrap: `${mediaId} for o` });
  await deliver('media-key-needed', { items: ['a', 'b', 'c'].map(need) });
  await clock.advance(0);
  expect(take()).toEqual([
    { type: 'media-key-wrap', items: [wrapped('a')] },
    { type: 'media-key-wrap', items: [wrapped('b'), wrapped('c')] },
  ]);
});

test('an address that comes late serves the next request, once, and never another account', async () => {
  const { api, clock, deliver, reset, take } = startMediaSync();
  const ask = async () => {
    const asked = api.requestUrl('m');
    await clock.advance(0);
    return { asked, frames: types(take()) };
  };
  const answer = (lifeMs = 60_000) => deliver('media-url', { ...url(), expiresAt: clock.now() + lifeMs });
  const unanswered = async () => {
    const { asked } = await ask();
    await clock.advance(20_000);
    expect(await asked).toEqual({ ok: false, reason: 'retry' });
  };
  await unanswered();
  await answer();
  const late = await ask();
  expect([late.frames, await late.asked]).toMatchObject([[], { ok: true, url: 'https://x' }]);
  expect((await ask()).frames).toEqual(['media-fetch']);
  await answer();
  await unanswered();
  await answer(29_999);
  expect((await ask()).frames).toEqual(['media-fetch']);
  reset();
  await answer();
  expect((await ask()).frames).toEqual(['media-fetch']);
});

test('upload requests are sent one after the other, and none outlives its account', async () => {
  const { api, clock, deliver, reset, take } = startMediaSync();
  const ask = (ref: 'dm:a' | 'dm:b' | 'dm:c') => api.requestUpload(ref, []);
  const [first, second] = [ask('dm:a'), ask('dm:b')];
  await clock.advance(0);
  expect(take()).toMatchObject([{ conversationRef: 'dm:a' }]);
  await deliver('media-upload-refused', { reason: 'quota', usedBytes: 5 });
  expect(await first).toEqual({ ok: false, reason: 'refused', refusal: { reason: 'quota', usedBytes: 5 } });
  expect(take()).toMatchObject([{ conversationRef: 'dm:b' }]);
  const third = ask('dm:c');
  reset();
  expect(await Promise.all([second, third])).toEqual(Array(2).fill({ ok: false, reason: 'no-reply' }));
  expect(take()).toEqual([]);
});

test('a usage request gets what is stored, and a removal waits for a list that knows of it', async () => {
  const { api, clock, deliver } = startMediaSync();
  const settled = vi.fn();
  void api.removeServerCopy('m').then(settled);
  const usage = api.requestUsage();
  await clock.advance(0);
  const counted = { usedBytes: 5, quotaBytes: 10, items: [{ mediaId: 'm' }] };
  await deliver('media-usage', counted);
  expect(await usage).toEqual(counted);
  expect(settled).not.toHaveBeenCalled();
  await deliver('media-usage', { ...counted, removed: 'm' });
  expect(settled).toHaveBeenCalledExactlyOnceWith({ ...counted, removed: 'm' });
});

test('each page of a gallery gets its own answer', async () => {
  const { api, clock, deliver } = startMediaSync();
  const [newest, older] = [api.requestMediaHistory('dm:a'), api.requestMediaHistory('dm:a', 7, 'x')];
  await clock.advance(0);
  await deliver('media-history', { conversationRef: 'dm:a', before: 7, items: [], hasMore: false });
  await deliver('media-history', { conversationRef: 'dm:a', items: [], hasMore: true });
  expect([await newest, await older]).toEqual([
    { items: [], hasMore: true },
    { items: [], hasMore: false, before: 7 },
  ]);
});

test('a gallery that is opened during a short break is loaded once the connection is back', async () => {
  const { api, clock, take } = startMediaSync({ awaitLive: async (ms) => ms > 15_000 });
  void api.requestMediaHistory('dm:a');
  await clock.advance(0);
  expect(types(take())).toEqual(['media-history-req']);
});
