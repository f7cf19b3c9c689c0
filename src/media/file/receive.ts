// Downloads are decrypted while they arrive: they resume after a lost connection, and the ciphertext is never written
// to disk.
import { type Bytes, hexOf } from '../../e2e/bytes';
import { type Clock, pause } from '../../platform/clock';
import type { HttpTransfers } from '../../platform/network/http';
import { startBulkHash } from '../../platform/webWorker/bulkCrypto';
import type { CipherSource, ExpectedFile, ReceiveOptions, ScratchFile } from '../types';
import { watchForStall } from './abortSignals';
import { createDecryptor, EnvelopeError } from './envelope';
import { eachPercent } from './percent';
import { isPassingStatus, isSuccess } from './put';

const PATIENCE = 13;
const LONGEST_WAIT_MS = 30_000;

/** Decrypts the ciphertext, which arrives in pieces of any size, into the file. */
function startOpening(
  { transferId, keyEnvelope }: CipherSource,
  expected: ExpectedFile,
  createScratch: ReceiveHosts['createScratch'],
) {
  const decryptor = createDecryptor(transferId, expected.bytes, keyEnvelope);
  const out = createScratch(expected.bytes);
  const hash = startBulkHash();
  let chunk: Bytes = new Uint8Array(decryptor.nextLength() ?? 0);
  let filled = 0;
  let have = 0;
  let sound = true;
  return {
    total: decryptor.total,
    have: () => have,
    /** False after a piece that couldn't be decrypted or written: the download can't resume from there. */
    isSound: () => sound,
    async take(piece: Uint8Array): Promise<void> {
      sound = false;
      if (have + piece.length > decryptor.total)
        throw new EnvelopeError('shape', 'there is more than announced');
      for (let at = 0; at < piece.length; ) {
        const part = piece.subarray(at, at + chunk.length - filled);
        chunk.set(part, filled);
        filled += part.length;
        at += part.length;
        have += part.length;
        if (filled < chunk.length) break;
        const plain = await decryptor.decryptChunk(chunk);
        // All chunks share one buffer, but for the last, shorter one.
        const next = decryptor.nextLength() ?? 0;
        if (next !== chunk.length) chunk = new Uint8Array(next);
        filled = 0;
        await Promise.all([hash.update(plain), out.write(plain)]);
      }
      sound = true;
    },
    async finish(): Promise<ScratchFile> {
      if (hexOf(await hash.digest()) !== expected.sha256) {
        throw new EnvelopeError('checksum', 'the file did not match its checksum');
      }
      await out.finish();
      return out;
    },
    async discard(): Promise<void> {
      await Promise.all([hash.digest().catch(() => {}), out.discard()]);
    },
  };
}

type Opening = ReturnType<typeof startOpening>;

interface ReceiveHosts {
  readonly clock: Clock;
  readonly transfers: Pick<HttpTransfers, 'openDownload'>;
  createScratch(size: number): ScratchFile;
}

/** Requests the missing bytes; gives the HTTP status. What arrived stays in `opening`, also after an error. */
async function fetchRest(
  { clock, transfers }: ReceiveHosts,
  url: string,
  opening: Opening,
  onPiece: () => void,
  signal?: AbortSignal,
): Promise<number> {
  const stall = watchForStall(clock, signal);
  const from = opening.have();
  try {
    const headers: Record<string, string> = from > 0 ? { Range: `bytes=${from}-` } : {};
    const { status, start, pieces } = await transfers.openDownload(url, { headers, signal: stall.signal });
    if (!isSuccess(status)) return status;
    // A server without range requests starts at zero. If it doesn't say where it starts, it did as requested.
    let bytesToSkip = from - (start ?? from);
    if (bytesToSkip < 0) throw new Error('The server left something out');
    for await (const piece of pieces) {
      await opening.take(piece.subarray(bytesToSkip));
      bytesToSkip = Math.max(0, bytesToSkip - piece.length);
      stall.moved();
      onPiece();
    }
    // The response has ended, and the file isn't complete. If the response was the whole file, or brought nothing, the
    // ciphertext itself is too short.
    if (opening.have() < opening.total && (start === 0 || opening.have() === from)) {
      throw new EnvelopeError('shape', 'the ciphertext is truncated');
    }
    return status;
  } finally {
    stall.end();
  }
}

export async function receiveFile(
  hosts: ReceiveHosts,
  source: CipherSource,
  expected: ExpectedFile,
  { signal, onProgress, refresh, patience = PATIENCE }: ReceiveOptions = {},
): Promise<ScratchFile> {
  const report = eachPercent(onProgress);
  let from = source;
  let opening = startOpening(from, expected, hosts.createScratch);

  const renewSource = async () => {
    const fresh = await refresh?.().catch(() => null);
    if (!fresh) return;
    const isSameCopy = fresh.transferId === from.transferId && fresh.keyEnvelope === from.keyEnvelope;
    from = fresh;
    if (isSameCopy) return;
    await opening.discard();
    opening = startOpening(from, expected, hosts.createScratch);
  };

  try {
    for (let fruitless = 0; opening.have() < opening.total; ) {
      signal?.throwIfAborted();
      const before = opening.have();
      const onPiece = () => report(opening.have() / opening.total);
      const result = await fetchRest(hosts, from.url, opening, onPiece, signal).catch((error) => {
        if (signal?.aborted || !opening.isSound() || error instanceof EnvelopeError) throw error;
        return error as Error;
      });
      if (typeof result === 'number' && isSuccess(result)) continue;
      const problem = typeof result === 'number' ? new Error(`The server answered ${result}`) : result;
      fruitless = opening.have() > before ? 0 : fruitless + 1;
      if (result === 403) await renewSource();
      else if (typeof result === 'number' && !isPassingStatus(result)) throw problem;
      if (fruitless >= patience) throw problem;
      await pause(hosts.clock, Math.min(1000 * 2 ** Math.max(0, fruitless - 1), LONGEST_WAIT_MS), signal);
    }
    return await opening.finish();
  } catch (error) {
    await opening.discard();
    throw error;
  }
}
