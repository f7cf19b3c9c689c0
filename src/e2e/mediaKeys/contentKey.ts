// The key of one uploaded item and the text that carries it. The file cipher and the media-key formats share this file,
// so it imports neither.
import { type Bytes, b64u, canonicalB64, concat, u32be, wipe } from '../bytes';

export const KEY_BYTES = 32;
/** A content key inside a wrap or seal: the key, then the chunk size. */
export const PACKED_KEY_BYTES = KEY_BYTES + 4;

const ENVELOPE_VERSION = 1;
// A chunk is decrypted whole in memory, and each costs a call, so the sender must not choose the size freely.
const CHUNK_SIZE_MIN = 64 * 1024;
const CHUNK_SIZE_MAX = 4 * 1024 * 1024;

export interface ContentKey {
  readonly key: Bytes;
  /** Plaintext bytes in each chunk of the ciphertext but the last. */
  readonly chunkSize: number;
}

export const isValidChunkSize = (size: number): boolean =>
  Number.isInteger(size) && size >= CHUNK_SIZE_MIN && size <= CHUNK_SIZE_MAX;

export const isContentKey = ({ key, chunkSize }: ContentKey): boolean =>
  key instanceof Uint8Array && key.length === KEY_BYTES && isValidChunkSize(chunkSize);

export const packContentKey = ({ key, chunkSize }: ContentKey): Bytes => concat(key, u32be(chunkSize));

/** Null for a chunk size that the file cipher refuses. Wipes `packed`. */
export function unpackContentKey(packed: Bytes): ContentKey | null {
  const chunkSize = new DataView(packed.buffer, packed.byteOffset).getUint32(KEY_BYTES);
  const key = isValidChunkSize(chunkSize) ? packed.slice(0, KEY_BYTES) : null;
  wipe(packed);
  return key && { key, chunkSize };
}

export function serializeKeyEnvelope(contentKey: ContentKey): string {
  if (!isContentKey(contentKey)) throw new Error('not a content key');
  const packed = packContentKey(contentKey);
  const bytes = concat(Uint8Array.of(ENVELOPE_VERSION), packed);
  const text = b64u(bytes);
  wipe(packed, bytes);
  return text;
}

/** Wipes the content key after writing it as an envelope; for callers that need it in no other form. */
export function toKeyEnvelope(contentKey: ContentKey): string {
  try {
    return serializeKeyEnvelope(contentKey);
  } finally {
    wipe(contentKey.key);
  }
}

export function parseKeyEnvelope(text: string): ContentKey {
  const bytes = canonicalB64(text, 1 + PACKED_KEY_BYTES);
  const sound = bytes?.length === 1 + PACKED_KEY_BYTES && bytes[0] === ENVELOPE_VERSION;
  const contentKey = sound ? unpackContentKey(bytes.subarray(1)) : null;
  if (!contentKey) throw new Error('not a key envelope');
  return contentKey;
}
