import type { SecureStore } from '../platform/storage/secureStore';
import { createStore } from '../state/store';
import { createStoreCell } from '../state/storeCell';

const KEY = 'rozerivu.onboardingDone.v1';
const DONE = '1';

/** Whether the person has been asked for permissions. Belongs to the install, not to an account. */
export function createOnboarding(secureStore: SecureStore) {
  const cell = createStoreCell(secureStore, KEY);
  /** Null until the stored answer has been read. */
  const { get, set, subscribe } = createStore<boolean | null>(null);
  return {
    get,
    subscribe,
    /** A store that can't be read counts as "not yet": the question is asked once more. */
    async load(): Promise<void> {
      const stored = await cell.read();
      if (get() === null) set(stored === DONE);
    },
    complete(): void {
      set(true);
      void cell.write(DONE);
    },
  };
}

export type Onboarding = ReturnType<typeof createOnboarding>;
