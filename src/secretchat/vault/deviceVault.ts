// The one vault over a phone's secure store. Its questions go to the function given to `setConfirm`.
import { secretLabelOf } from '../../e2e/labels';
import type { Device } from '../../platform/device';
import { askToLast, type SecureStore } from '../../platform/storage/secureStore';
import { createVault, type SecretVault } from './index';
import { accountInKey } from './storeKeys';
import type { SecretConfirm, SecretDeviceInfo, SecretVaultStore } from './types';

const PREFIX = 'rozerivu.secret.';
const ACCOUNTS = `${PREFIX}accounts`;
const KNOWN_MAX = 16;

function readAccounts(text: string | null): string[] {
  try {
    const stored: unknown = JSON.parse(text ?? '[]');
    return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
  } catch {
    return [];
  }
}

/** Also keeps a list of the accounts with keys on this phone, which can be read while nobody is signed in. */
export function createVaultStore(
  store: SecureStore,
  beforeFirstKey: () => void = () => {},
): SecretVaultStore & { accounts(): Promise<readonly string[]> } {
  const accounts = async () => readAccounts(await store.get(ACCOUNTS).catch(() => null));
  /**
   * Cache of the values last read or written: each message needs the same few, and unsealing them takes longer than
   * opening the message. Nothing else writes to them while the app runs.
   */
  const known = new Map<string, Promise<string | null>>();

  /** Caches a value while it is read or written; after a failure the store is asked again. */
  function keep<T>(key: string, doing: Promise<T>, textOf: (done: T) => string | null): Promise<T> {
    if (known.size >= KNOWN_MAX) known.clear();
    const text = doing.then(textOf);
    known.set(key, text);
    text.catch(() => known.get(key) === text && known.delete(key));
    return doing;
  }

  async function note(key: string, isThere: boolean): Promise<void> {
    const userId = accountInKey(key);
    if (userId === null) return;
    const known = readAccounts(await store.get(ACCOUNTS));
    if (known.includes(userId) === isThere) return;
    const next = isThere ? [...known, userId] : known.filter((id) => id !== userId);
    await store.set(ACCOUNTS, JSON.stringify(next));
  }

  return {
    accounts,
    get: (key) => known.get(key) ?? keep(key, store.get(PREFIX + key), (text) => text),
    async set(key, text) {
      beforeFirstKey();
      await keep(key, store.set(PREFIX + key, text), () => text);
      await note(key, true).catch(() => {});
    },
    async delete(key) {
      await keep(key, store.delete(PREFIX + key), () => null);
      await note(key, false).catch(() => {});
    },
  };
}

interface DeviceVault {
  readonly vault: SecretVault;
  /** The accounts with keys on this phone. */
  accounts(): Promise<readonly string[]>;
  /** Sets the function that asks the person; null removes it. Without one, every question counts as declined. */
  setConfirm(confirm: SecretConfirm | null): void;
}

const saysNo: SecretConfirm = async () => false;

function openVault(secureStore: SecureStore): DeviceVault {
  let hasAsked = false;
  const store = createVaultStore(secureStore, () => {
    if (!hasAsked) askToLast();
    hasAsked = true;
  });
  let confirm = saysNo;
  return {
    vault: createVault({ store, confirm: (request) => confirm(request) }),
    accounts: store.accounts,
    setConfirm(next) {
      confirm = next ?? saysNo;
    },
  };
}

const opened = new WeakMap<SecureStore, DeviceVault>();

/** One vault for each store: two over the same one would not see what the other has written. */
export function vaultOn(secureStore: SecureStore): DeviceVault {
  const vault = opened.get(secureStore) ?? openVault(secureStore);
  opened.set(secureStore, vault);
  return vault;
}

/** How this phone names itself in a roster. The model is looked up ahead, as the name must be ready at once. */
export function secretDeviceOf(device: Pick<Device, 'modelName'>): () => SecretDeviceInfo {
  let model: string | null = null;
  device.modelName().then(
    (name) => {
      model = name;
    },
    () => {},
  );
  return () => ({ label: secretLabelOf(model, 'Phone'), platform: 'android' });
}
