import { createMemoryStore, type SecureStore } from '../storage/secureStore';

export interface FakeSecureStore extends SecureStore {
  /** While set, every call fails. */
  broken: boolean;
}

export function createFakeSecureStore(initial: Readonly<Record<string, string>> = {}): FakeSecureStore {
  const inner = createMemoryStore();
  for (const [key, text] of Object.entries(initial)) void inner.set(key, text);
  const guard = async <T>(work: () => Promise<T>) => {
    if (store.broken) throw new Error('SecureStore is broken');
    return work();
  };
  const store: FakeSecureStore = {
    broken: false,
    get: (key) => guard(() => inner.get(key)),
    set: (key, text) => guard(() => inner.set(key, text)),
    delete: (key) => guard(() => inner.delete(key)),
  };
  return store;
}
