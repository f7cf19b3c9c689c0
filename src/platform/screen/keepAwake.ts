import { log } from '../log';

export interface KeepAwake {
  /** The screen stays on until every tag is given back. */
  activate(tag: string): void;
  deactivate(tag: string): void;
}

const tags = new Set<string>();
let lock: WakeLockSentinel | null = null;
let asking = false;

async function settle(): Promise<void> {
  if (asking || typeof document === 'undefined' || !navigator.wakeLock) return;
  const wanted = tags.size > 0 && document.visibilityState === 'visible';
  if (wanted === (lock !== null && !lock.released)) return;
  asking = true;
  try {
    if (wanted) lock = await navigator.wakeLock.request('screen');
    else {
      await lock?.release();
      lock = null;
    }
  } catch (error) {
    // Refused on a low battery, say. The next change tries again.
    log.warn('[awake] the screen may turn off', error);
    return;
  } finally {
    asking = false;
  }
  // The tags may have changed meanwhile.
  await settle();
}

let watching = false;

export const keepAwake: KeepAwake = {
  activate(tag) {
    tags.add(tag);
    if (!watching && typeof document !== 'undefined') {
      watching = true;
      // The browser takes the lock back whenever the page is hidden.
      document.addEventListener('visibilitychange', () => void settle());
    }
    void settle();
  },
  deactivate(tag) {
    tags.delete(tag);
    void settle();
  },
};
