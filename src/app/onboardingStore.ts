import { type SecureStore, secureStore } from '../platform/secureStore';
import { createStoreCell } from '../state/storeCell';

const KEY = 'rozerivu.onboardingDone.v1';
const DONE = '1';

/** Belongs to the install, not to an account. */
export function createOnboardingStore(store: SecureStore) {
  const cell = createStoreCell(store, KEY);
  return {
    /** A store that can't be read counts as "not yet": the question is asked once more. */
    isDone: async (): Promise<boolean> => (await cell.read()) === DONE,
    markDone: async (): Promise<void> => {
      await cell.write(DONE);
    },
  };
}

export const onboardingStore = createOnboardingStore(secureStore);
