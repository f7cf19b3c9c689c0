// What the browser can do while the rest of the app still runs for the first time. Imported before all else.
import { log } from '../platform/log';
import { secureStore } from '../platform/secureStore';
import { soleWindow } from '../platform/soleWindow';

/** Resolves when no other window works with what is stored. */
export const entered: Promise<void> = soleWindow.enter();

// Opens the store, so that the stored session is there as soon as it may be read.
secureStore.get('').catch((error) => log.warn('[session] the store did not open', error));
