import { createMutex } from '../locks';
import { log } from '../log';

type Orientation = 'portrait' | 'landscape';

interface ScreenOrientationLock {
  /** Whether the screen can be held in another orientation than the device. */
  canLock(): boolean;
  lock(orientation: Orientation): Promise<void>;
  unlock(): void;
  /** Calls the listener when the screen has turned with the phone. */
  onTurn(listener: () => void): () => void;
}

/** `lock` is missing in the types, and in some browsers. */
type Lockable = ScreenOrientation & { lock?(orientation: Orientation): Promise<void> };

const screenOrientation = (): Lockable | undefined => globalThis.screen?.orientation;

export const isHandheld = () => matchMedia('(pointer: coarse)').matches;

const inTurn = createMutex();

/** One step after another: the person may go on while the page is still about to fill the screen. */
const inOrder = (name: string, step: () => Promise<void>): Promise<void> =>
  inTurn(step).catch((error: unknown) => log.warn(`[rotate] ${name} failed`, error));

export const orientationLock: ScreenOrientationLock = {
  canLock: () =>
    typeof screenOrientation()?.lock === 'function' && document.fullscreenEnabled && isHandheld(),
  lock: (orientation) =>
    inOrder('lock', async () => {
      // Chromium turns the screen only for a page that fills it, which an installed app doesn't do by itself.
      if (!document.fullscreenElement) await document.documentElement.requestFullscreen();
      await screenOrientation()?.lock?.(orientation);
    }),
  unlock: () =>
    void inOrder('unlock', async () => {
      screenOrientation()?.unlock();
      if (document.fullscreenElement) await document.exitFullscreen();
    }),
  onTurn(listener) {
    const screen = screenOrientation();
    screen?.addEventListener('change', listener);
    return () => screen?.removeEventListener('change', listener);
  },
};
