import { beforeEach, expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { createFakeTransfers } from '../../platform/doubles/transfers';
import { preparedImage, preparedVideo } from '../doubles/prepared';
import { createFileIo } from '../file/fileIo';
import { TransferHolds } from '../service/transferHolds';
import type { MediaGrant, UploadOutcome } from '../types';
import { createUploads, type UploadJob } from './upload';

const grants = (n: number): MediaGrant[] =>
  Array.from({ length: n }, (_, i) => ({ mediaId: `m${i}`, url: `https://files.example/${i}`, headers: {} }));

function start(answer: UploadOutcome | Promise<UploadOutcome>) {
  const clock = createFakeClock();
  const scratch = createMemoryFolder();
  const transfers = createFakeTransfers();
  /** The copies that this device keeps of what it sends. */
  const own = new Map<string, Blob>();
  const names = new Map<string, string>();
  const put = vi.fn(async ({ mediaId }: { mediaId: string }, file: Blob) => void own.set(mediaId, file));
  const requestUpload = vi.fn(async () => answer);
  const holds = new TransferHolds();
  const uploads = createUploads({
    holds,
    io: createFileIo({ media: () => scratch, transfers, clock }),
    sync: { requestUpload, prepareChannelEpoch: async () => null },
    store: {
      intake: () => ({
        put,
        finalize: put as never,
        receive: put as never,
        rememberName: (id, name) => void names.set(id, name),
      }),
      deleteOwnCopy: async ({ mediaId }) => void own.delete(mediaId),
      forgetDirectNames: (ids) => {
        for (const id of ids) names.delete(id);
      },
    },
  });
  const upload = (job: Partial<UploadJob> = {}) =>
    transfers.until(
      clock,
      uploads.upload({ ref: 'dm:ann', items: [preparedImage('a'), preparedVideo('b')], ...job }),
    );
  return { transfers, holds, own, names, put, requestUpload, upload, scratch };
}

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

test('the items of a message go up encrypted, one after another, and a copy stays here', async () => {
  const { transfers, own, requestUpload, upload, scratch } = start({
    ok: true,
    grants: grants(2),
    tier: 'legacy',
  });
  const onProgress = vi.fn();
  const result = await upload({ onProgress });
  expect(requestUpload.mock.calls[0]?.slice(0, 2)).toMatchObject([
    'dm:ann',
    [
      { bytes: 100, cipherSize: 116 },
      { kind: 'video', bytes: 100, cipherSize: 116 },
    ],
  ]);
  expect(result).toMatchObject({
    ok: true,
    tier: 'legacy',
    media: {
      attachments: [
        { mediaId: 'm0', kind: 'image', name: 'a.webp', w: 40, h: 30, blurhash: 'hash' },
        { mediaId: 'm1', kind: 'video', name: 'b.mp4', durationMs: 1000, blurhash: 'hash' },
      ],
      keys: { mediaKeys: [{ mediaId: 'm0' }, { mediaId: 'm1' }] },
    },
  });
  expect([...transfers.objects.values()].map((cipher) => cipher.length)).toEqual([116, 116]);
  expect([[...own.keys()], scratch.names()]).toEqual([['m0', 'm1'], []]);
  const heard = onProgress.mock.calls.flat();
  expect([heard.includes(0.5), heard.at(-1), [...heard].sort((a, b) => a - b)]).toEqual([true, 1, heard]);
});

test('an upload keeps the phone awake through a break of the line, but not while it waits for the server', async () => {
  const { transfers, holds, requestUpload, upload } = start({ ok: true, grants: grants(1) });
  const steps: string[] = [];
  holds.subscribe(() => steps.push(holds.get().sending ? 'awake' : 'may sleep'));
  requestUpload.mockImplementation(async () => {
    steps.push('waits');
    return { ok: true, grants: grants(1) };
  });
  const faults = [{ breaksAt: 50 }];
  transfers.fault = () => {
    steps.push('moves');
    return faults.pop();
  };
  expect(await upload({ items: [preparedImage('a')] })).toMatchObject({ ok: true });
  expect(steps).toEqual(['waits', 'awake', 'moves', 'moves', 'may sleep']);
});

test('a full disk keeps nobody from sending', async () => {
  const { put, upload } = start({ ok: true, grants: grants(2) });
  put.mockRejectedValue(new Error('The disk is full'));
  expect(await upload()).toMatchObject({ ok: true });
});

test('an upload without room on this device for its ciphertext says so', async () => {
  const { scratch, transfers, upload } = start({ ok: true, grants: grants(1) });
  scratch.full = true;
  expect(await upload({ items: [preparedVideo('b', 3_000_000)] })).toEqual({ ok: false, reason: 'no-room' });
  expect(transfers.requests).toEqual([]);
});

test('Direct-only items stay on this device, and the server learns neither name nor looks', async () => {
  const { transfers, own, names, put, upload } = start({ ok: true, grants: grants(2), tier: 'direct' });
  const result = await upload({ retention: 'direct' });
  if (!result.ok) throw new Error();
  for (const attachment of result.media.attachments) {
    expect(attachment).toMatchObject({ name: '', retention: 'direct' });
    expect(attachment).not.toHaveProperty('blurhash');
  }
  expect([transfers.requests, own.size, names.get('m1')]).toEqual([[], 2, 'b.mp4']);

  // This copy is the only one, so that nothing is sent without it.
  put.mockImplementationOnce(async () => {}).mockRejectedValueOnce(new Error('The disk is full'));
  expect(await upload({ retention: 'direct' })).toEqual({ ok: false, reason: 'upload-failed' });
  expect([own.size, names.size]).toEqual([0, 0]);
});

const quota = { reason: 'quota', usedBytes: 5 } as const;

test.each<[string, UploadOutcome, object, Partial<UploadJob>?]>([
  ['nobody answers', { ok: false, reason: 'no-reply' }, { reason: 'offline' }],
  [
    'the server refuses',
    { ok: false, reason: 'refused', refusal: quota },
    { reason: 'refused', refusal: quota },
  ],
  ['another number is granted', { ok: true, grants: grants(3) }, { reason: 'refused' }],
  ['Direct-only is granted unasked', { ok: true, grants: grants(2), tier: 'direct' }, { reason: 'refused' }],
  [
    'the grant is for a channel',
    { ok: true, grants: grants(2), epoch: { channelId: 'c', epoch: 0 } },
    { reason: 'refused' },
  ],
  [
    'it would be kept for longer',
    { ok: true, grants: grants(2), tier: '30d' },
    { reason: 'refused' },
    { retention: '1d' },
  ],
  ['no device can have the keys', { ok: true, grants: grants(2), tier: '30d' }, { reason: 'upload-failed' }],
])('when %s, nothing is sent and nothing is left', async (_, answer, failure, job) => {
  const { own, upload } = start(answer);
  expect(await upload(job)).toEqual({ ok: false, ...failure });
  expect(own.size).toBe(0);
});

test('an upload that begins in a tunnel starts after it, however long that is', async () => {
  const { requestUpload, upload } = start({ ok: true, grants: grants(2) });
  requestUpload.mockResolvedValueOnce({ ok: false, reason: 'no-reply' });
  for (let tries = 0; tries < 100; tries++) {
    requestUpload.mockResolvedValueOnce({ ok: false, reason: 'offline' });
  }
  expect(await upload()).toMatchObject({ ok: true });
});

test('a channel whose key can’t be had gets nothing', async () => {
  const { upload, transfers } = start({ ok: true, grants: grants(2), epoch: { channelId: 'c', epoch: 0 } });
  expect(await upload({ ref: 'chan:c' })).toMatchObject({ refusal: { reason: 'channel-key' } });
  expect(transfers.requests).toEqual([]);
});

test('when the second item is refused, or has changed since, no copy of the first is left', async () => {
  const { own, put, transfers, upload, scratch } = start({ ok: true, grants: grants(2) });
  transfers.fault = ({ url }) => (url.endsWith('1') ? { status: 413 } : undefined);
  expect(await upload()).toEqual({ ok: false, reason: 'upload-failed' });
  // Not even for a while, in which the app may end.
  expect(put).not.toHaveBeenCalled();
  transfers.fault = () => undefined;
  const changed = { ...preparedImage('b'), file: new Blob(['shorter']) };
  expect(await upload({ items: [preparedImage('a'), changed] })).toEqual({
    ok: false,
    reason: 'upload-failed',
  });
  expect([own.size, scratch.names()]).toEqual([0, []]);
});

test('an item whose address expires during the uploads before it gets a new one', async () => {
  const { requestUpload, transfers, upload, own } = start({ ok: true, grants: grants(2) });
  transfers.fault = ({ url }) => (url.endsWith('1') ? { status: 403 } : undefined);
  const later = { mediaId: 'later', url: 'https://files.example/later', headers: {} };
  requestUpload
    .mockResolvedValueOnce({ ok: true, grants: grants(2) })
    .mockResolvedValueOnce({ ok: true, grants: [later] });
  const result = await upload();
  expect(result).toMatchObject({
    media: {
      attachments: [{ mediaId: 'm0' }, { mediaId: 'later', name: 'b.mp4' }],
      keys: { mediaKeys: [{ mediaId: 'm0' }, { mediaId: 'later' }] },
    },
  });
  expect([[...own.keys()], requestUpload.mock.calls.length]).toEqual([['m0', 'later'], 2]);

  // Nothing may be sent under keys that the other items don't have.
  requestUpload
    .mockResolvedValueOnce({ ok: true, grants: grants(2) })
    .mockResolvedValueOnce({ ok: true, grants: [later], tier: '30d' });
  expect(await upload()).toEqual({ ok: false, reason: 'upload-failed' });
});

test('a cancelled upload ends at once, even while the server still thinks', async () => {
  const { upload } = start(new Promise<never>(() => {}));
  const stopping = new AbortController();
  const result = upload({ signal: stopping.signal });
  stopping.abort();
  expect(await result).toEqual({ ok: false, reason: 'upload-failed' });
});
