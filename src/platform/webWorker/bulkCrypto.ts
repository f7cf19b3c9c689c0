// Cryptography over whole files that doesn't block the page.
import { createBulkRunner } from './bulkRunner';

type Bytes = Uint8Array<ArrayBuffer>;

const run = createBulkRunner();

export interface BulkCipher {
  /** The ciphertext with its 16-byte tag behind it. */
  seal(nonce: Bytes, aad: Bytes, plain: Bytes): Promise<Bytes>;
  /** Rejects when key, nonce, associated data or a single bit is wrong. */
  open(nonce: Bytes, aad: Bytes, sealed: Bytes): Promise<Bytes>;
}

/** AES-256-GCM. */
export function createBulkCipher(key: Bytes): BulkCipher {
  // Browsers have no WebCrypto on plain http.
  const { subtle } = globalThis.crypto;
  if (!subtle) {
    return {
      seal: async (nonce, aad, plain) => run('seal', { key, nonce, aad, plain }),
      open: async (nonce, aad, sealed) => run('open', { key, nonce, aad, sealed }),
    };
  }
  const imported = subtle.importKey('raw', key, 'AES-GCM', false, ['encrypt', 'decrypt']);
  const parameters = (iv: Bytes, additionalData: Bytes) => ({ name: 'AES-GCM', iv, additionalData });
  return {
    seal: async (nonce, aad, plain) =>
      new Uint8Array(await subtle.encrypt(parameters(nonce, aad), await imported, plain)),
    open: async (nonce, aad, sealed) =>
      new Uint8Array(await subtle.decrypt(parameters(nonce, aad), await imported, sealed)),
  };
}

export interface BulkHash {
  /** Resolves when there is room for more. */
  update(data: Bytes): Promise<void>;
  /** Ends the hash and frees it. To be called even if nobody wants the result. */
  digest(): Promise<Bytes>;
}

let lastHash = 0;

/** A SHA-256 over data that arrives in pieces, which WebCrypto can't compute. */
export function startBulkHash(): BulkHash {
  lastHash++;
  const id = lastHash;
  // One piece is hashed while the next one is fetched.
  let before: Promise<void> = Promise.resolve();
  return {
    async update(data) {
      const done = before;
      before = run('hashMore', id, data);
      // The next call reports a failure.
      before.catch(() => {});
      await done;
    },
    async digest() {
      await before;
      return run('hashEnd', id);
    },
  };
}
