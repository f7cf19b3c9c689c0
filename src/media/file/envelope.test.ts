import { createCipheriv } from 'node:crypto';
import { expect, test } from 'vitest';
import { type Bytes, bytesEqual, concat, u32be, utf8 } from '../../e2e/bytes';
import { parseKeyEnvelope, serializeKeyEnvelope } from '../../e2e/mediaKeys/contentKey';
import { randomBytes } from '../../platform/crypto/random';
import {
  chunkCountForSize,
  ciphertextTotalSize,
  createDecryptor,
  createEncryptor,
  EnvelopeError,
} from './envelope';

const CHUNK = 65_536;
const contentKey = { key: randomBytes(32), chunkSize: CHUNK };

async function run(
  input: Bytes,
  { nextLength, step }: { nextLength(): number | null; step(b: Bytes): Promise<Bytes> },
) {
  const out: Bytes[] = [];
  let at = 0;
  for (let length = nextLength(); length !== null; length = nextLength()) {
    out.push(await step(input.slice(at, at + length)));
    at += length;
  }
  if (at !== input.length) throw new EnvelopeError('shape', 'something is left over');
  return concat(...out);
}

function seal(plain: Bytes, id = 'media-1') {
  const encryptor = createEncryptor(id, plain.length, contentKey);
  return run(plain, { ...encryptor, step: encryptor.encryptChunk });
}

function open(cipher: Bytes, size: number, id = 'media-1', key = contentKey) {
  const decryptor = createDecryptor(id, size, serializeKeyEnvelope(key));
  return run(cipher, { ...decryptor, step: decryptor.decryptChunk });
}

/** The same format written with another library, sharing no code with the app. */
function sealElsewhere(plain: Bytes, id: string): Bytes {
  const count = Math.max(1, Math.ceil(plain.length / CHUNK));
  const aad = concat(utf8('rozerivu-file-v1'), Uint8Array.of(0, id.length), utf8(id), u32be(CHUNK));
  return concat(
    ...Array.from({ length: count }, (_, i) => {
      const nonce = concat(Uint8Array.of(Number(i === count - 1)), new Uint8Array(7), u32be(i));
      const cipher = createCipheriv('aes-256-gcm', contentKey.key, nonce).setAAD(aad);
      const sealed = [cipher.update(plain.subarray(i * CHUNK, (i + 1) * CHUNK)), cipher.final()];
      return concat(...sealed, cipher.getAuthTag());
    }),
  );
}

test('files of every length are decrypted to what they were, and match the format', async () => {
  for (const size of [0, 1, CHUNK - 1, CHUNK, CHUNK + 1, 2 * CHUNK, 3 * CHUNK - 5]) {
    const plain = randomBytes(size);
    const cipher = await seal(plain);
    expect(cipher.length).toBe(ciphertextTotalSize(size, CHUNK));
    expect(bytesEqual(cipher, sealElsewhere(plain, 'media-1'))).toBe(true);
    expect(bytesEqual(await open(cipher, size), plain)).toBe(true);
  }
});

test('whatever is done to a ciphertext, it does not open', async () => {
  const size = 2 * CHUNK + 9;
  const cipher = await seal(randomBytes(size));
  const sealedChunk = CHUNK + 16;
  const changed = (at: number) => {
    const copy = cipher.slice();
    copy[at]! ^= 1;
    return copy;
  };
  const [first, second, last] = [0, 1, 2].map((i) => cipher.subarray(i * sealedChunk, (i + 1) * sealedChunk));
  const spoiled: readonly [string, Bytes, number?][] = [
    ['a bit', changed(5)],
    ['the last tag', changed(cipher.length - 1)],
    ['cut', cipher.slice(0, -1)],
    ['longer', concat(cipher, Uint8Array.of(0))],
    ['without its last chunk', cipher.slice(0, 2 * sealedChunk), 2 * CHUNK],
    ['chunks swapped', concat(second!, first!, last!)],
    ['a chunk twice', concat(first!, first!, last!)],
  ];
  for (const [what, bytes, length = size] of spoiled) {
    await expect(open(bytes, length), what).rejects.toThrow(EnvelopeError);
  }
  await expect(open(cipher, size, 'media-2')).rejects.toMatchObject({ kind: 'auth' });
  await expect(open(cipher, size, 'media-1', { ...contentKey, key: randomBytes(32) })).rejects.toMatchObject({
    kind: 'auth',
  });
  expect(() => createDecryptor('media-1', size, 'nonsense')).toThrow(EnvelopeError);
});

test('every file has a key of its own, and nobody can ask for millions of chunks', () => {
  const keyOf = () => parseKeyEnvelope(createEncryptor('id', 5).keyEnvelope).key;
  expect(keyOf()).not.toEqual(keyOf());
  expect(chunkCountForSize(65_536 * CHUNK, CHUNK)).toBe(65_536);
  for (const [size, chunkSize] of [
    [65_536 * CHUNK + 1, CHUNK],
    [-1, CHUNK],
    [0.5, CHUNK],
    [Number.NaN, CHUNK],
    [1, 1000],
  ] as const) {
    expect(() => chunkCountForSize(size, chunkSize), `${size} by ${chunkSize}`).toThrow(EnvelopeError);
  }
});
