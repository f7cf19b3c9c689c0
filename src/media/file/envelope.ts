// The ciphertext of a file: its chunks, each sealed by itself with AES-256-GCM, one after another. The key is
// random for each file and never used for anything else, so a nonce only has to tell the file's chunks apart.
import { type Bytes, concat, u32be, utf8 } from '../../e2e/bytes';
import {
  type ContentKey,
  isValidChunkSize,
  KEY_BYTES,
  parseKeyEnvelope,
  serializeKeyEnvelope,
} from '../../e2e/mediaKeys/contentKey';
import { randomBytes } from '../../platform/crypto/random';
import { type BulkCipher, createBulkCipher } from '../../platform/webWorker/bulkCrypto';

/** Every chunk of the ciphertext is longer than its plaintext by this much. */
const TAG_BYTES = 16;
/** Small enough for a phone without WebCrypto to decrypt a chunk between two frames on the screen. */
export const DEFAULT_CHUNK_SIZE = 256 * 1024;
/** A limit for key envelopes from outside: a tiny chunk size would mean millions of chunks. */
const MAX_CHUNKS = 65_536;
const FORMAT = 'rozerivu-file-v1';

/**
 * These bytes can never become the file: the ciphertext was changed ("auth"), its key can't be read ("key"), it isn't
 * as long as it must be ("shape"), or what it held is not the file that was announced ("checksum").
 */
export class EnvelopeError extends Error {
  override readonly name = 'EnvelopeError';

  constructor(
    readonly kind: 'auth' | 'key' | 'shape' | 'checksum',
    message: string,
  ) {
    super(message);
  }
}

/** An empty file is one empty chunk. */
export function chunkCountForSize(size: number, chunkSize: number): number {
  const count = Math.max(1, Math.ceil(size / chunkSize));
  if (!Number.isSafeInteger(size) || size < 0 || !isValidChunkSize(chunkSize) || count > MAX_CHUNKS) {
    throw new EnvelopeError('shape', 'there are no such chunks');
  }
  return count;
}

export const ciphertextTotalSize = (size: number, chunkSize: number): number =>
  size + TAG_BYTES * chunkCountForSize(size, chunkSize);

/**
 * Encrypts or decrypts the chunks of a file in order. Each is bound to the file and its place: the n-th call takes the
 * n-th chunk.
 */
function createChunkRun(transferId: string, size: number, { key, chunkSize }: ContentKey) {
  const count = chunkCountForSize(size, chunkSize);
  const id = utf8(transferId);
  if (id.length > 0xffff) throw new EnvelopeError('shape', 'the transfer id is too long');
  const aad = concat(utf8(FORMAT), u32be(id.length).subarray(2), id, u32be(chunkSize));
  const cipher = createBulkCipher(key);
  let index = 0;
  const plainLength = () => (index < count - 1 ? chunkSize : size - chunkSize * (count - 1));
  return {
    /** The plaintext bytes of the next chunk; null when all are done. */
    nextLength: () => (index < count ? plainLength() : null),
    work(input: Bytes, expected: number | null, step: BulkCipher['seal']): Promise<Bytes> {
      if (input.length !== expected) throw new EnvelopeError('shape', 'the chunk has the wrong length');
      const nonce = concat(Uint8Array.of(index === count - 1 ? 1 : 0), new Uint8Array(7), u32be(index));
      index++;
      return step(nonce, aad, input);
    },
    cipher,
  };
}

/** Takes the plaintext's chunks in their order. */
interface Encryptor {
  readonly keyEnvelope: string;
  /** How many bytes the next chunk must have; null when all are done. */
  nextLength(): number | null;
  encryptChunk(plain: Bytes): Promise<Bytes>;
}

export function createEncryptor(
  transferId: string,
  size: number,
  contentKey: ContentKey = { key: randomBytes(KEY_BYTES), chunkSize: DEFAULT_CHUNK_SIZE },
): Encryptor {
  const run = createChunkRun(transferId, size, contentKey);
  return {
    keyEnvelope: serializeKeyEnvelope(contentKey),
    nextLength: run.nextLength,
    encryptChunk: async (plain) => run.work(plain, run.nextLength(), run.cipher.seal),
  };
}

/** Takes the ciphertext's chunks in their order. */
interface Decryptor {
  /** The length of the whole ciphertext. */
  readonly total: number;
  readonly chunkSize: number;
  /** How many bytes the next chunk must have; null when all are done. */
  nextLength(): number | null;
  /** Rejects with an `EnvelopeError` unless this is the file's next chunk, unchanged. */
  decryptChunk(sealed: Bytes): Promise<Bytes>;
}

function readKey(keyEnvelope: string): ContentKey {
  try {
    return parseKeyEnvelope(keyEnvelope);
  } catch {
    throw new EnvelopeError('key', 'the key envelope can’t be read');
  }
}

export function createDecryptor(transferId: string, size: number, keyEnvelope: string): Decryptor {
  const contentKey = readKey(keyEnvelope);
  const run = createChunkRun(transferId, size, contentKey);
  const nextLength = () => {
    const plain = run.nextLength();
    return plain === null ? null : plain + TAG_BYTES;
  };
  return {
    total: ciphertextTotalSize(size, contentKey.chunkSize),
    chunkSize: contentKey.chunkSize,
    nextLength,
    decryptChunk: async (sealed) =>
      run.work(sealed, nextLength(), (...args) =>
        run.cipher.open(...args).catch(() => {
          throw new EnvelopeError('auth', 'the transfer did not authenticate');
        }),
      ),
  };
}
