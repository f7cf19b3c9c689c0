import { log } from '../log';

/** Small settings that anyone with the device may read, there at once when a screen first draws. */
export interface PlainStore {
  get(key: string): string | null;
  /** False when it could not be kept. */
  set(key: string, text: string): boolean;
  delete(key: string): void;
}

// Merely touching the storage throws where the person has forbidden it.
function attempt<T>(work: () => T, otherwise: T): T {
  try {
    return work();
  } catch (error) {
    log.warn('[storage] plain store failed', error);
    return otherwise;
  }
}

export const plainStore: PlainStore = {
  get: (key) => attempt(() => localStorage.getItem(key), null),
  set: (key, text) =>
    attempt(() => {
      localStorage.setItem(key, text);
      return true;
    }, false),
  delete: (key) => attempt(() => localStorage.removeItem(key), undefined),
};
