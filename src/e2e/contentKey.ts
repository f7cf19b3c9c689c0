// The key of one uploaded item and the text that carries it. The file cipher and the media-key formats share
// this file, so it knows neither.
import { b64u, canonicalB64, concat, u32be } from './bytes';

export const KEY_BYTES = 32;

const ENVELOPE_VERSION = 1;
const ENVELOPE_BYTES = 1 + KEY_BYTES + 4;
/** A chunk is decrypted whole in memory, so its size must not be the sender's to choose freely. */
const CHUNK_SIZE_MAX = 16 * 1024 * 1024;

export interface ContentKey {
  readonly key: Uint8Array<ArrayBuffer>;
  /** Plaintext bytes in each chunk of the ciphertext but the last. */
  readonly chunkSize: number;
}

export const isValidChunkSize = (size: number): boolean =>
  Number.isInteger(size) && size >= 1 && size <= CHUNK_SIZE_MAX;

export const isContentKey = ({ key, chunkSize }: ContentKey): boolean =>
  key instanceof Uint8Array && key.length === KEY_BYTES && isValidChunkSize(chunkSize);

export function serializeKeyEnvelope(contentKey: ContentKey): string {
  if (!isContentKey(contentKey)) throw new Error('not a content key');
  const bytes = concat(Uint8Array.of(ENVELOPE_VERSION), contentKey.key, u32be(contentKey.chunkSize));
  const text = b64u(bytes);
  bytes.fill(0);
  return text;
}

export function parseKeyEnvelope(text: string): ContentKey {
  const bytes = canonicalB64(text, ENVELOPE_BYTES);
  if (bytes?.length === ENVELOPE_BYTES && bytes[0] === ENVELOPE_VERSION) {
    const key = bytes.slice(1, 1 + KEY_BYTES);
    const chunkSize = new DataView(bytes.buffer).getUint32(1 + KEY_BYTES);
    bytes.fill(0);
    if (isValidChunkSize(chunkSize)) return { key, chunkSize };
    key.fill(0);
  }
  throw new Error('not a key envelope');
}
