import { hexOf } from '../../e2e/bytes';
import { startBulkHash } from '../../platform/bulkCrypto';
import type { Clock } from '../../platform/clock';
import type { Folder } from '../../platform/files';
import type { FileTransfers } from '../../platform/http';
import type { EncryptedFile, RelayFileIo, WorkOptions } from '../types';
import { ciphertextTotalSize, createEncryptor, DEFAULT_CHUNK_SIZE } from './envelope';
import { eachPercent } from './percent';
import { putFile } from './put';
import { receiveFile } from './receive';
import { createScratch } from './scratch';

export interface FileIoHosts {
  readonly media: () => Folder;
  readonly transfers: FileTransfers;
  readonly clock: Clock;
}

const HASHED_AT_ONCE = 1024 * 1024;

/** Rejects when the file is gone or was changed since it was picked. */
const readPart = async (file: Blob, at: number, length: number) =>
  new Uint8Array(await file.slice(at, at + length).arrayBuffer());

async function hashFile(file: Blob, { signal, onProgress }: WorkOptions = {}): Promise<string> {
  const report = eachPercent(onProgress);
  const hash = startBulkHash();
  try {
    for (let at = 0; at < file.size; at += HASHED_AT_ONCE) {
      signal?.throwIfAborted();
      await hash.update(await readPart(file, at, HASHED_AT_ONCE));
      report(Math.min(1, (at + HASHED_AT_ONCE) / file.size));
    }
  } catch (error) {
    await hash.digest().catch(() => {});
    throw error;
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
    try {
      let at = 0;
      for (let length = nextLength(); length !== null; length = nextLength()) {
        signal?.throwIfAborted();
        await out.write(await encryptChunk(await readPart(file, at, length)));
        at += length;
        report(file.size > 0 ? at / file.size : 1);
      }
      return { cipher: await out.finish(), keyEnvelope, discard: out.discard };
    } catch (error) {
      await out.discard();
      throw error;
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
