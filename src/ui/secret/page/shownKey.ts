// Remembers, also after the app has ended, that a recovery key was shown but neither saved nor cancelled: the person
// may have written it down and rely on it. The key itself is not stored.
import { plainStore } from '../../../platform/storage/plainStore';

const KEY = 'rozerivu.recoveryKeyShown';

/** Stores the `sdId` of this device, so that another person's account on this phone doesn't get the notice. */
export const noteShownKey = (sdId: string): boolean => plainStore.set(KEY, sdId);
export const forgetShownKey = (): void => plainStore.delete(KEY);
export const wasKeyLeft = (sdId: string): boolean => plainStore.get(KEY) === sdId;
