import { afterEach, expect, test, vi } from 'vitest';
import { randomBytes } from '../crypto/random';
import { createBulkCipher, startBulkHash } from './bulkCrypto';

afterEach(() => vi.restoreAllMocks());

const data = randomBytes(1_000_003);

test('a worker hashes several files at once', async () => {
  const whole = new Uint8Array(await crypto.subtle.digest('SHA-256', data));
  const hashes = [startBulkHash(), startBulkHash()];
  for (let at = 0; at < data.length; at += 300_000) {
    for (const hash of hashes) await hash.update(data.subarray(at, at + 300_000));
  }
  for (const hash of hashes) expect(await hash.digest()).toEqual(whole);
});

test('where there is no WebCrypto, the same ciphertext comes from the worker', async () => {
  const [key, nonce, aad] = [randomBytes(32), randomBytes(12), randomBytes(5)];
  const sealed = await createBulkCipher(key).seal(nonce, aad, data);
  vi.spyOn(crypto, 'subtle', 'get').mockReturnValue(undefined as never);
  const worker = createBulkCipher(key);
  expect(new Blob([await worker.open(nonce, aad, sealed)]).size).toBe(data.length);
  expect((await worker.seal(nonce, aad, data)).subarray(-16)).toEqual(sealed.subarray(-16));
  sealed[9]! ^= 1;
  await expect(worker.open(nonce, aad, sealed)).rejects.toThrow();
});
