import { createHash } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { createFakeTransfers } from '../../platform/doubles/transfers';
import type { Attachment } from '../../vocabulary/files/media';
import { fakePicture } from '../doubles/pictures';
import { createFileIo } from '../file/fileIo';
import { createMediaStore } from '../store/mediaStore';
import type { MediaUrlAnswer } from '../types';
import { fetchMedia } from './fetchMedia';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

const URL = 'https://files.example/a';

/** A friend's picture on the server, and all that a download of it needs. */
async function start({ contents = fakePicture(10, 10, 900), boundTo = 'a' } = {}) {
  const clock = createFakeClock();
  const folder = createMemoryFolder();
  const transfers = createFakeTransfers();
  const media = () => folder;
  const io = createFileIo({ media, transfers, clock });
  const store = createMediaStore({ media, clock });
  const { cipher, keyEnvelope } = await io.encryptToFile(contents, boundTo);
  await io.putCipher(cipher, { url: URL, headers: {} });
  transfers.requests.length = 0;

  const bytes = new Uint8Array(await contents.arrayBuffer());
  const picture: Attachment = {
    mediaId: 'a',
    kind: 'image',
    mime: 'image/png',
    name: 'a.png',
    bytes: bytes.length,
    sha256: createHash('sha256').update(bytes).digest('hex'),
  };
  const url = { ok: true, mediaId: 'a', url: URL, expiresAt: 0, keyEnvelope } as const;
  const requestUrl = vi.fn(async (): Promise<MediaUrlAnswer> => url);
  const reportBadReserve = vi.fn();
  const fetchIt = (changes: Partial<Attachment> = {}, signal?: AbortSignal) =>
    transfers.until(
      clock,
      fetchMedia(
        { ...picture, ...changes },
        'received',
        { sync: { requestUrl, reportBadReserve }, io, store },
        { signal },
      ),
    );
  return { transfers, store, url, requestUrl, reportBadReserve, fetchIt, picture, folder };
}

test('an attachment comes into the store once, by an address that may have to be renewed', async () => {
  const { fetchIt, store, picture, transfers, requestUrl, folder } = await start();
  transfers.fault = () => (transfers.requests.length === 1 ? { status: 403 } : undefined);
  expect(await fetchIt()).toEqual({ outcome: 'ready' });
  expect((await store.localFile(picture, 'received'))?.size).toBe(900);
  expect(await fetchIt()).toEqual({ outcome: 'ready' });
  expect([requestUrl.mock.calls.length, folder.names()]).toEqual([2, ['received/a.png']]);
});

test('a bad copy that another device has uploaded is reported', async () => {
  const { fetchIt, requestUrl, reportBadReserve, url } = await start({ boundTo: 'reserve' });
  requestUrl.mockResolvedValue({ ...url, servedAs: 'other' });
  expect(await fetchIt()).toEqual({ outcome: 'retry' });
  expect(reportBadReserve.mock.calls).toEqual([['a']]);
  requestUrl.mockResolvedValue({ ...url, servedAs: 'reserve' });
  expect(await fetchIt()).toEqual({ outcome: 'ready' });
});

test('a full device says so, and fetches the attachment once there is room', async () => {
  const { fetchIt, store } = await start();
  const finalize = () => Promise.reject(new DOMException('Full', 'QuotaExceededError'));
  vi.spyOn(store, 'intake').mockReturnValueOnce({ ...store.intake(), finalize });
  expect(await fetchIt()).toEqual({ outcome: 'disk-full' });
  expect(await fetchIt()).toEqual({ outcome: 'ready' });
});

test('each error of the server, the sender or the connection gives its own outcome', async () => {
  const { fetchIt, requestUrl, reportBadReserve, url, transfers, store } = await start();
  expect(await fetchIt({ mime: 'application/pdf' })).toEqual({ outcome: 'failed' });
  expect(await fetchIt({ bytes: 9_000_000 })).toEqual({ outcome: 'failed' });
  expect(requestUrl).not.toHaveBeenCalled();
  requestUrl.mockResolvedValueOnce({ ok: false, reason: 'need-key', retryAfterMs: 5 });
  expect(await fetchIt()).toEqual({ outcome: 'need-key', retryAfterMs: 5 });
  for (const unsafe of ['http://files.example/a', 'nonsense']) {
    requestUrl.mockResolvedValueOnce({ ...url, url: unsafe });
    expect(await fetchIt(), unsafe).toEqual({ outcome: 'failed' });
  }
  expect(transfers.requests).toEqual([]);
  const damaged = { sha256: '0'.repeat(64) };
  expect(await fetchIt(damaged)).toEqual({ outcome: 'retry' });
  expect(await fetchIt({ ...damaged, kind: 'file' })).toEqual({ outcome: 'failed' });
  transfers.fault = () => ({ breaksAt: 0 });
  expect(await fetchIt()).toEqual({ outcome: 'retry' });
  transfers.fault = () => undefined;
  expect(reportBadReserve).not.toHaveBeenCalled();

  const leaving = new AbortController();
  requestUrl.mockImplementationOnce(() => new Promise(() => leaving.abort()));
  expect(await fetchIt({}, leaving.signal)).toEqual({ outcome: 'cancelled' });
  requestUrl.mockImplementationOnce(async () => {
    await store.dropUnsent(['a'], false);
    return url;
  });
  expect(await fetchIt()).toEqual({ outcome: 'failed' });
  expect(store.stats().received.count).toBe(0);
});

test('a picture that would fill the memory is never kept', async () => {
  const { fetchIt, folder } = await start({ contents: fakePicture(16_000, 16_000) });
  expect([await fetchIt(), folder.names()]).toEqual([{ outcome: 'failed' }, []]);
});
