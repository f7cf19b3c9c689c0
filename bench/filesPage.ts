// The page in which `files.ts` measures: sends and receives a file of the largest size that may be sent.
import { createDecryptor, createEncryptor, DEFAULT_CHUNK_SIZE } from '../src/media/file/envelope';
import { createFileIo } from '../src/media/file/fileIo';
import { systemClock } from '../src/platform/clock';
import { randomBytes } from '../src/platform/crypto/random';
import { httpTransfers } from '../src/platform/network/http';
import { files } from '../src/platform/storage/files';
import { MOBILE_FILE_SEND_MAX_BYTES } from '../src/vocabulary/limits';

const SIZE = MOBILE_FILE_SEND_MAX_BYTES;
const ADDRESS = `${location.origin}/file`;

const io = createFileIo({ media: () => files.media, transfers: httpTransfers, clock: systemClock });
const chunk = randomBytes(DEFAULT_CHUNK_SIZE);
const count = SIZE / DEFAULT_CHUNK_SIZE;

const timeOf = async (work: () => Promise<void>) => {
  const start = performance.now();
  await work();
  return performance.now() - start;
};

type Bytes = Uint8Array<ArrayBuffer>;

/** Encrypts and decrypts one chunk after another. */
async function throughCipher(
  seal: (plain: Bytes) => Promise<Bytes>,
  open: (sealed: Bytes) => Promise<Bytes>,
) {
  for (let i = 0; i < count; i++) await open(await seal(chunk));
}

const filesBench = {
  ours: () =>
    timeOf(async () => {
      const { keyEnvelope, encryptChunk } = createEncryptor('bench', SIZE);
      const { decryptChunk } = createDecryptor('bench', SIZE, keyEnvelope);
      await throughCipher(encryptChunk, decryptChunk);
    }),
  bare: () =>
    timeOf(async () => {
      const usages = ['encrypt', 'decrypt'] as const;
      const key = await crypto.subtle.importKey('raw', randomBytes(32), 'AES-GCM', false, usages);
      const how = { name: 'AES-GCM', iv: new Uint8Array(12) };
      await throughCipher(
        async (plain) => new Uint8Array(await crypto.subtle.encrypt(how, key, plain)),
        async (sealed) => new Uint8Array(await crypto.subtle.decrypt(how, key, sealed)),
      );
    }),
  /** Writes the file to disk, where a picked file would be. */
  async prepare(): Promise<void> {
    const writer = await files.media.openWriter('picked');
    for (let i = 0; i < count; i++) await writer.write(chunk);
    await writer.close();
  },
  /** Gives the time of each step in ms. */
  async sendAndReceive() {
    const file = await files.media.blob('picked');
    if (!file) throw new Error('The file is not there');
    let sha256 = '';
    const hashing = await timeOf(async () => {
      sha256 = await io.hashFile(file);
    });
    let keyEnvelope = '';
    const sending = await timeOf(async () => {
      const encrypted = await io.encryptToFile(file, 'bench');
      keyEnvelope = encrypted.keyEnvelope;
      await io.putCipher(encrypted.cipher, { url: ADDRESS, headers: {} });
      await encrypted.discard();
    });
    const receiving = await timeOf(async () => {
      const source = { url: ADDRESS, transferId: 'bench', keyEnvelope };
      const received = await io.receiveFile(source, { bytes: SIZE, sha256 });
      await received.moveTo('received');
    });
    return { hashing, sending, receiving };
  },
  /** The memory of the page and its workers, in bytes. */
  async memory(): Promise<number> {
    const { measureUserAgentSpecificMemory } = performance as unknown as {
      measureUserAgentSpecificMemory?: () => Promise<{ readonly bytes: number }>;
    };
    if (!measureUserAgentSpecificMemory) throw new Error('This browser does not tell');
    return (await measureUserAgentSpecificMemory.call(performance)).bytes;
  },
};

export type FilesBench = typeof filesBench;
Object.assign(globalThis, { filesBench });
