import { beforeAll, expect, test, vi } from 'vitest';
import { b64u } from '../../e2e/bytes';
import { serializeKeyEnvelope } from '../../e2e/mediaKeys/contentKey';
import { generateDeviceKeyPair } from '../../e2e/mediaKeys/mediaWrap';
import { startMediaSync } from '../doubles/mediaSync';
import type { MediaHolder } from '../types';
import { RESERVE_BUSY_RETRY_MS, RESERVE_DEFER_RETRY_MS } from './reserveHolder';

// Loads the late part of the code ahead, so that no test waits for it.
beforeAll(() => import('./reserveDone'));

const keyEnvelope = serializeKeyEnvelope({ key: new Uint8Array(32), chunkSize: 65_536 });
const devices = [{ keyId: 'k', pub: b64u(generateDeviceKeyPair().publicKey) }];
const wanted = (mediaId: string, fields: object = {}) => ({
  mediaId,
  mime: 'image/webp',
  sha256: 'a'.repeat(64),
  bytes: 5,
  senderId: 'me',
  ...fields,
});

async function start(holder: Partial<MediaHolder> = {}) {
  const encryptAndPut = vi.fn<MediaHolder['encryptAndPut']>(async () => ({ keyEnvelope }));
  const phone = startMediaSync({ holder: { has: async () => true, encryptAndPut, ...holder } });
  await phone.connect({ deviceKeyId: 'k' });
  const { clock, deliver, take } = phone;
  take();
  return {
    ...phone,
    encryptAndPut,
    want: (...ids: string[]) => deliver('media-wanted', { items: ids.map((id) => wanted(id)) }),
    grant: (mediaId: string, reserveId: string, fields: object = {}) =>
      deliver('media-reserve-grant', {
        mediaId,
        reserveId,
        url: 'https://up',
        headers: {},
        expiresAt: clock.now() + 600_000,
        devices,
        ...fields,
      }),
    requested: () =>
      take().flatMap(({ type, mediaId }) => (type === 'media-reserve-request' ? [mediaId] : [])),
  };
}

test('two lost pictures at a time are uploaded again, each when its turn is granted', async () => {
  const { want, grant, requested, take } = await start();
  await want('a', 'b', 'c');
  expect(requested()).toEqual(['a', 'b']);
  await grant('a', 'r');
  const [done, next] = take();
  expect(done).toMatchObject({
    type: 'media-reserve-done',
    mediaId: 'a',
    reserveId: 'r',
    wraps: [{ keyId: 'k' }],
  });
  expect(next).toEqual({ type: 'media-reserve-request', mediaId: 'c' });
});

test('pictures wanted while the app was in the background are uploaded once it is back', async () => {
  let [isInFront, back] = [false, () => {}];
  const { want, requested } = await start({
    has: async () => isInFront || 'defer',
    onServable(listener) {
      back = listener;
      return () => {};
    },
  });
  await want('a');
  expect(requested()).toEqual([]);
  isInFront = true;
  back();
  await vi.waitFor(() => expect(requested()).toEqual(['a']));
});

test('the server is told `has: false` only for what this phone could never serve', async () => {
  const has = vi.fn<MediaHolder['has']>(async ({ mediaId }) =>
    mediaId === 'later' ? 'defer' : mediaId !== 'gone',
  );
  const { deliver, want, take } = await start({ has });
  await want('later', 'gone', 'kept');
  expect(take()).toEqual([
    { type: 'media-reserve-request', mediaId: 'kept' },
    { type: 'media-have', mediaIds: ['gone'], has: false },
  ]);
  has.mockClear();
  const odd = [{ mime: 'image/heic' }, { bytes: 9_000_000 }, { sha256: 'A'.repeat(64) }, { mediaId: '../x' }];
  await deliver('media-wanted', { items: odd.map((fields, i) => wanted(`odd${i}`, fields)) });
  expect(take()).toMatchObject([{ mediaIds: ['odd0', 'odd1', 'odd2', '../x'], has: false }]);
  expect(has).not.toHaveBeenCalled();
});

test('a busy server is asked again three times', async () => {
  const { clock, want, deliver, requested } = await start();
  await want('a');
  for (let tries = 0; tries < 4; tries++) {
    expect(requested()).toEqual(['a']);
    await deliver('media-reserve-refused', { mediaId: 'a', reason: 'busy' });
    await clock.advance(RESERVE_BUSY_RETRY_MS);
  }
  expect(requested()).toEqual([]);
});

test('a picture that can’t be uploaded now is uploaded later, as long as its grant lasts', async () => {
  let resume = () => {};
  const { clock, encryptAndPut, want, grant, take, requested } = await start({
    onServable: (listener) => {
      resume = listener;
      return () => {};
    },
  });
  encryptAndPut.mockResolvedValue('defer');
  await want('a');
  await grant('a', 'r');
  await clock.advance(RESERVE_DEFER_RETRY_MS);
  expect(encryptAndPut).toHaveBeenCalledTimes(2);
  encryptAndPut.mockResolvedValue({ keyEnvelope });
  take();
  resume();
  await clock.advance(0);
  expect(take()).toMatchObject([{ type: 'media-reserve-done' }]);

  encryptAndPut.mockResolvedValue('defer');
  await want('b');
  await grant('b', 's', { expiresAt: clock.now() });
  take();
  await want('b');
  expect(requested()).toEqual(['b']);
});

test('a finished upload is reported after a reconnect too, and never repeated', async () => {
  let live = false;
  const encryptAndPut = vi.fn(async () => ({ keyEnvelope }));
  const { connect, deliver, clock, take } = startMediaSync({
    awaitLive: async () => live,
    holder: { has: async () => true, encryptAndPut },
  });
  await connect({ deviceKeyId: 'k' });
  await deliver('media-wanted', { items: [wanted('a')] });
  const grant = {
    mediaId: 'a',
    reserveId: 'r',
    url: 'https://up',
    headers: {},
    expiresAt: clock.now() + 600_000,
    devices,
  };
  await deliver('media-reserve-grant', grant);
  const told = () => take().filter(({ type }) => type === 'media-reserve-done');
  expect(told()).toEqual([]);
  live = true;
  await connect({ deviceKeyId: 'k' });
  const [done] = told();
  expect(done).toMatchObject({ reserveId: 'r' });
  await deliver('media-reserve-grant', grant);
  expect(told()).toEqual([done]);
  expect(encryptAndPut).toHaveBeenCalledOnce();
});

test('a newer grant for a picture counts, also if it comes during the upload', async () => {
  const uploads = new Map<string, () => void>();
  const { want, grant, take } = await start({
    encryptAndPut: (reserveId) => new Promise((done) => uploads.set(reserveId, () => done({ keyEnvelope }))),
  });
  await want('a');
  take();
  await grant('a', 'old');
  await vi.waitFor(() => expect(uploads.has('old')).toBe(true));
  await grant('a', 'new');
  uploads.get('old')!();
  await vi.waitFor(() => expect(uploads.has('new')).toBe(true));
  uploads.get('new')!();
  await vi.waitFor(() =>
    expect(take()).toMatchObject([{ type: 'media-reserve-done', mediaId: 'a', reserveId: 'new' }]),
  );
});
