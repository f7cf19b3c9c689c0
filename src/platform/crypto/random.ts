// One call fills at most this many bytes.
const MAX_FILL_BYTES = 65536;

/** Fills the view with strong random bytes and gives it back; throws when there is no strong source. */
function fillRandom<T extends ArrayBufferView<ArrayBuffer>>(view: T): T {
  const bytes = new Uint8Array(view.buffer, view.byteOffset, view.byteLength);
  for (let from = 0; from < bytes.length; from += MAX_FILL_BYTES) {
    crypto.getRandomValues(bytes.subarray(from, from + MAX_FILL_BYTES));
  }
  return view;
}

export const randomBytes = (length: number): Uint8Array<ArrayBuffer> => fillRandom(new Uint8Array(length));

/** A version 4 UUID. The browser's own maker is missing on plain http. */
export function randomUuid(): string {
  const bytes = randomBytes(16);
  bytes[6] = (bytes[6]! & 0x0f) | 0x40;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
  return [hex.slice(0, 8), hex.slice(8, 12), hex.slice(12, 16), hex.slice(16, 20), hex.slice(20)].join('-');
}

/** A whole number from 0 to `limit` - 1, each equally likely; `limit` is at most 2^32. */
export function randomBelow(limit: number): number {
  const usable = 2 ** 32 - (2 ** 32 % limit);
  const word = new Uint32Array(1);
  do fillRandom(word);
  while (word[0]! >= usable);
  return word[0]! % limit;
}
