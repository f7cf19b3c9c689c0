// Remembers that a recovery key was shown and neither saved nor given up, also across the app's end: it may stand on a
// piece of paper by now, and somebody relies on it. The key itself is kept nowhere.
import { plainStore } from '../../../platform/plainStore';

const KEY = 'rozerivu.recoveryKeyShown';

/** `sdId`: of this device, so that the next person on this phone doesn't read of it. */
export const noteShownKey = (sdId: string): boolean => plainStore.set(KEY, sdId);
export const forgetShownKey = (): void => plainStore.delete(KEY);
export const wasKeyLeft = (sdId: string): boolean => plainStore.get(KEY) === sdId;
