import { createHash } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { bytesEqual } from '../../e2e/bytes';
import { randomBytes } from '../../platform/crypto/random';
import { createFakeClock } from '../../platform/doubles/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { createFakeTransfers, type TransferFault } from '../../platform/doubles/transfers';
import type { CipherSource, ReceiveOptions, ScratchFile } from '../types';
import { createFileIo } from './fileIo';

const SIZE = 3_000_000;
const plain = randomBytes(SIZE);
const sha256 = createHash('sha256').update(plain).digest('hex');
const URL = 'https://files.example/1';

/** An encrypted file on a server, and what it takes to download it. */
async function start() {
  const clock = createFakeClock();
  const folder = createMemoryFolder();
  const transfers = createFakeTransfers();
  const io = createFileIo({ media: () => folder, transfers, clock });
  const { cipher, keyEnvelope, discard } = await io.encryptToFile(new Blob([plain]), 'media-1');
  expect(await io.putCipher(cipher, { url: URL, headers: {} })).toBe(200);
  await discard();
  transfers.requests.length = 0;
  const source: CipherSource = { url: URL, transferId: 'media-1', keyEnvelope };

  const until = <T>(work: Promise<T>) => transfers.until(clock, work);
  const receive = (options?: ReceiveOptions, from = source, expected = { bytes: SIZE, sha256 }) =>
    until(io.receiveFile(from, expected, options));
  const faults = (...list: TransferFault[]) => {
    transfers.fault = () => list.shift();
  };
  const ranges = () => transfers.requests.map(({ headers }) => headers.Range ?? '');
  return { clock, folder, transfers, io, source, until, receive, faults, ranges };
}

const isThePlain = async (file: ScratchFile) =>
  bytesEqual(new Uint8Array(await (await file.finish()).arrayBuffer()), plain);

test('a download goes on where the line broke, stood still or the address ran out', async () => {
  const { folder, receive, faults, ranges, source, transfers, clock } = await start();
  faults({ breaksAt: 1_000_000 }, { stallsAt: 500_000 }, { status: 403 }, { status: 503 }, { breaksAt: 0 });
  const next = 'https://files.example/2';
  transfers.objects.set(next, transfers.objects.get(URL)!);
  const onProgress = vi.fn();
  const began = clock.now();
  const file = await receive({ onProgress, refresh: async () => ({ ...source, url: next }) });
  expect(await isThePlain(file)).toBe(true);
  expect(ranges()).toEqual(['', 'bytes=1000000-', ...Array(4).fill('bytes=1500000-')]);
  expect(transfers.requests.at(-1)!.url).toBe(next);
  // 30 s until the stall is noticed, and the waits between.
  expect(clock.now() - began).toBeGreaterThan(35_000);
  const heard = onProgress.mock.calls.flat();
  expect([heard.length <= 101, heard.at(-1), [...heard].sort((a, b) => a - b)]).toEqual([true, 1, heard]);
  await file.discard();
  expect(folder.names()).toEqual([]);
});

test('a server that ignores ranges, or has another copy by now, does no harm', async () => {
  const { receive, faults, io, transfers, source } = await start();
  faults({ breaksAt: 1_000_000 }, { breaksAt: 500_000, ignoresRange: true }, { ignoresRange: true });
  expect(await isThePlain(await receive())).toBe(true);

  const other = await io.encryptToFile(new Blob([plain]), 'reserve-1');
  const url = 'https://files.example/again';
  // A download can't resume with another copy.
  await io.putCipher(other.cipher, { url, headers: {} });
  faults({ breaksAt: 1_000_000 }, { status: 403 });
  const refresh = async () => ({ url, transferId: 'reserve-1', keyEnvelope: other.keyEnvelope });
  expect(await isThePlain(await receive({ refresh }))).toBe(true);
  expect(transfers.requests.at(-1)!.headers.Range).toBeUndefined();
  await expect(receive({}, { ...source, transferId: 'reserve-1' })).rejects.toMatchObject({ kind: 'auth' });
});

test('a failed download leaves no file, and ends at once where a retry is useless', async () => {
  const { receive, transfers, folder, faults, source, io, until } = await start();
  const whole = transfers.objects.get(URL)!;
  const put = (bytes: Uint8Array<ArrayBuffer>) => transfers.objects.set(URL, bytes);
  const attempts = async (failure: object, expected?: { bytes: number; sha256: string }) => {
    transfers.requests.length = 0;
    await expect(receive({}, source, expected)).rejects.toMatchObject(failure);
    return transfers.requests.length;
  };
  put(whole.slice(0, -1));
  expect(await attempts({ kind: 'shape' })).toBe(1);
  put(new Uint8Array([...whole, 0]));
  expect(await attempts({ kind: 'shape' })).toBe(1);
  put(whole.map((byte, at) => (at === 2_000_000 ? byte ^ 1 : byte)));
  expect(await attempts({ kind: 'auth' })).toBe(1);
  put(whole);
  expect(await attempts({ kind: 'checksum' }, { bytes: SIZE, sha256: '0'.repeat(64) })).toBe(1);
  transfers.objects.clear();
  expect(await attempts({ message: 'The server answered 404' })).toBe(1);
  put(whole);
  transfers.fault = () => ({ breaksAt: 0 });
  expect(await attempts({ message: 'The line broke' })).toBe(13);
  faults();
  folder.full = true;
  expect(await attempts({ message: 'The disk is full' })).toBe(1);
  folder.full = false;
  const leaving = new AbortController();
  const onProgress = () => leaving.abort(new Error('left'));
  await expect(receive({ signal: leaving.signal, onProgress })).rejects.toThrow('left');
  await expect(until(io.encryptToFile(new Blob([plain]), 'id', { signal: leaving.signal }))).rejects.toThrow(
    'left',
  );
  expect(folder.names()).toEqual([]);
});

test('an upload survives a dead line and a busy server, but not a refusal or its caller', async () => {
  const { io, until, faults, transfers, clock } = await start();
  const grant = { url: 'https://files.example/up', headers: { 'X-Grant': '1' } };
  const put = (signal?: AbortSignal) => until(io.putCipher(new Blob([plain]), grant, { signal }));
  faults({ stallsAt: 1_000_000 }, { status: 503 });
  expect(await put()).toBe(200);
  expect(transfers.requests.map(({ headers }) => headers)).toEqual(Array(3).fill(grant.headers));
  faults({ status: 413 });
  expect(await put()).toBe(413);
  transfers.requests.length = 0;
  faults(...Array(9).fill({ status: 507 }));
  expect([await put(), transfers.requests.length]).toEqual([507, 2]);
  faults({ status: 500 }, ...Array(3).fill({ status: 502 }));
  expect(await put()).toBe(200);
  const began = clock.now();
  faults(...Array(6).fill({ breaksAt: 0 }));
  expect(await put()).toBe(200);
  expect(clock.now() - began).toBeGreaterThan(90_000);
  faults(...Array(7).fill({ breaksAt: SIZE }));
  await expect(put()).rejects.toThrow('The line broke');
  transfers.requests.length = 0;
  await expect(put(AbortSignal.abort(new Error('left')))).rejects.toThrow('left');
  expect(transfers.requests).toEqual([]);
});

test.each([
  [3, 30],
  [11, 120],
])('an upload of %i MB may stand still for %i s until it begins again', async (megabytes, seconds) => {
  const { io, until, faults, clock } = await start();
  faults({ stallsAt: 1_000_000 });
  const began = clock.now();
  const file = new Blob([new Uint8Array(megabytes * 1_000_000)]);
  expect(await until(io.putCipher(file, { url: URL, headers: {} }))).toBe(200);
  const pause = 1;
  expect((clock.now() - began) / 1000 - pause).toBeCloseTo(seconds, 0);
});

test('a file also goes up from browsers that can’t join signals, such as Safari 17.3', async () => {
  const { io, until } = await start();
  const join = vi.spyOn(AbortSignal, 'any').mockImplementation(() => {
    throw new TypeError('AbortSignal.any is not a function');
  });
  const { signal } = new AbortController();
  const status = await until(
    io.putCipher(new Blob([plain]), { url: 'https://files.example/up', headers: {} }, { signal }),
  );
  join.mockRestore();
  expect(status).toBe(200);
});

test('a digest is that of the whole file', async () => {
  const { io } = await start();
  expect(await io.hashFile(new Blob([plain]))).toBe(sha256);
});
