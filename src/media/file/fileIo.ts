import { hexOf } from '../../e2e/bytes';
import type { Clock } from '../../platform/clock';
import type { HttpTransfers } from '../../platform/network/http';
import type { Folder } from '../../platform/storage/files';
import { startBulkHash } from '../../platform/webWorker/bulkCrypto';
import type { EncryptedFile, RelayFileIo, WorkOptions } from '../types';
import { ciphertextTotalSize, createEncryptor, DEFAULT_CHUNK_SIZE } from './envelope';
import { eachPercent } from './percent';
import { putFile } from './put';
import { startReading } from './reading';
import { receiveFile } from './receive';
import { createScratch } from './scratch';

interface FileIoHosts {
  readonly media: () => Folder;
  readonly transfers: HttpTransfers;
  readonly clock: Clock;
}

const HASHED_AT_ONCE = 512 * 1024;

async function hashFile(file: Blob, { signal, onProgress }: WorkOptions = {}): Promise<string> {
  const report = eachPercent(onProgress);
  const hash = startBulkHash();
  const reading = startReading(file);
  try {
    for (let at = 0; at < file.size; ) {
      signal?.throwIfAborted();
      const piece = await reading.next(Math.min(HASHED_AT_ONCE, file.size - at));
      await hash.update(piece);
      at += piece.length;
      report(at / file.size);
    }
  } catch (error) {
    await hash.digest().catch(() => {});
    throw error;
  } finally {
    reading.end();
  }
  return hexOf(await hash.digest());
}

export function createFileIo({ media, transfers, clock }: FileIoHosts): RelayFileIo {
  const scratch = (size: number) => createScratch(media(), size);

  async function encryptToFile(
    file: Blob,
    transferId: string,
    { signal, onProgress }: WorkOptions = {},
  ): Promise<EncryptedFile> {
    const report = eachPercent(onProgress);
    const { keyEnvelope, nextLength, encryptChunk } = createEncryptor(transferId, file.size);
    const out = scratch(ciphertextTotalSize(file.size, DEFAULT_CHUNK_SIZE));
    const reading = startReading(file);
    try {
      let at = 0;
      for (let length = nextLength(); length !== null; length = nextLength()) {
        signal?.throwIfAborted();
        await out.write(await encryptChunk(await reading.next(length)));
        at += length;
        report(file.size > 0 ? at / file.size : 1);
      }
      return { cipher: await out.finish(), keyEnvelope, discard: out.discard };
    } catch (error) {
      await out.discard();
      throw error;
    } finally {
      reading.end();
    }
  }

  return {
    createScratch: scratch,
    encryptToFile,
    hashFile,
    receiveFile: (source, expected, options) =>
      receiveFile({ clock, transfers, createScratch: scratch }, source, expected, options),
    putCipher: (cipher, grant, options) => putFile(transfers, clock, cipher, grant, options),
  };
}
