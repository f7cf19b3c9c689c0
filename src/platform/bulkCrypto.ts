// Cryptography over whole files, which leaves the page free meanwhile.
import type { BulkWork } from './bulkWork';
import { log } from './log';

type Bytes = Uint8Array<ArrayBuffer>;

type RunWork = <Name extends keyof BulkWork>(
  name: Name,
  ...args: Parameters<BulkWork[Name]>
) => Promise<ReturnType<BulkWork[Name]>>;

async function onThePage(): Promise<RunWork> {
  const { bulkWork } = await import('./bulkWork');
  return async (name, ...args) => (bulkWork[name] as (...args: readonly unknown[]) => never)(...args);
}

function inAWorker(): Promise<RunWork> {
  const worker = new Worker(new URL('./bulkWorker.ts', import.meta.url), { type: 'module' });
  const calls = new Map<number, { resolve(value: unknown): void; reject(reason: unknown): void }>();
  let lastCall = 0;
  let isReady = false;
  const run = (name: string, ...args: readonly unknown[]) =>
    new Promise<unknown>((resolve, reject) => {
      lastCall++;
      calls.set(lastCall, { resolve, reject });
      worker.postMessage([lastCall, name, args]);
    });
  return new Promise((resolve, reject) => {
    worker.onerror = () => {
      const error = new Error('The worker for files has failed');
      for (const call of calls.values()) call.reject(error);
      calls.clear();
      // Too late to be heard once it has started; then the next work starts another.
      if (isReady) started = null;
      reject(error);
    };
    worker.onmessage = ({ data }: MessageEvent<[number, boolean, unknown] | null>) => {
      if (!data) {
        isReady = true;
        resolve(run as RunWork);
        return;
      }
      const [id, worked, value] = data;
      const call = calls.get(id);
      calls.delete(id);
      if (worked) call?.resolve(value);
      else call?.reject(value);
    };
  });
}

let started: Promise<RunWork> | null = null;

function work(): Promise<RunWork> {
  started ??=
    typeof Worker === 'undefined'
      ? onThePage()
      : inAWorker().catch((error) => {
          log.warn('[media] files are worked on by the page itself', error);
          return onThePage();
        });
  return started;
}

export interface BulkCipher {
  /** The ciphertext with its 16-byte tag behind it. */
  seal(nonce: Bytes, aad: Bytes, plain: Bytes): Promise<Bytes>;
  /** Rejects when key, nonce, associated data or a single bit is wrong. */
  open(nonce: Bytes, aad: Bytes, sealed: Bytes): Promise<Bytes>;
}

/** AES-256-GCM. */
export function createBulkCipher(key: Bytes): BulkCipher {
  // Plain http has none.
  const { subtle } = globalThis.crypto;
  if (!subtle) {
    return {
      seal: async (...args) => (await work())('seal', key, ...args),
      open: async (...args) => (await work())('open', key, ...args),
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
  /** Ends the hash; it must be called, though nobody may want what it gives. */
  digest(): Promise<Bytes>;
}

let lastHash = 0;

/** A SHA-256 over data that arrives in pieces, which WebCrypto has not. */
export function startBulkHash(): BulkHash {
  lastHash++;
  const id = lastHash;
  // One piece is hashed while the next one is fetched.
  let before: Promise<void> = Promise.resolve();
  return {
    async update(data) {
      const done = before;
      before = work().then((run) => run('hashMore', id, data));
      // Heard of by the next call.
      before.catch(() => {});
      await done;
    },
    async digest() {
      await before;
      return (await work())('hashEnd', id);
    },
  };
}
