// What the browser can do while the app's other modules are still starting. Imported before all of them.
import { log } from '../platform/log';
import { soleWindow } from '../platform/startup/soleWindow';
import { secureStore } from '../platform/storage/secureStore';

/** Resolves when no other window uses the stored data. */
export const entered: Promise<void> = soleWindow.enter();

// Opens the store early, so that the stored session can be read without delay.
secureStore.get('').catch((error) => log.warn('[session] the store did not open', error));
