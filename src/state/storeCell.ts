import { createMutex } from '../platform/locks';
import type { SecureStore } from '../platform/storage/secureStore';

/** The secure store could not be read; the value may still be there. */
export const UNREADABLE = Symbol('unreadable');

/** Null when nothing is stored. */
type Stored = string | null | typeof UNREADABLE;

export interface CellSteps {
  read(): Promise<Stored>;
  /** False when the store failed. */
  write(text: string): Promise<boolean>;
  delete(): Promise<boolean>;
}

/** One key of the secure store. Its operations run in the order in which they were called. */
export interface StoreCell extends CellSteps {
  /** Runs several steps as one. `work` must only use the given steps: the cell's own wait until it has ended. */
  inTurn<T>(work: (steps: CellSteps) => Promise<T>): Promise<T>;
}

const succeeds = (work: Promise<void>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  );

export function createStoreCell(store: SecureStore, key: string): StoreCell {
  const steps: CellSteps = {
    read: () => store.get(key).catch(() => UNREADABLE),
    write: (text) => succeeds(store.set(key, text)),
    delete: () => succeeds(store.delete(key)),
  };
  const inTurn = createMutex();
  return {
    inTurn: (work) => inTurn(() => work(steps)),
    read: () => inTurn(steps.read),
    write: (text) => inTurn(() => steps.write(text)),
    delete: () => inTurn(steps.delete),
  };
}
