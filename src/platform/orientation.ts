import { log } from './log';

type Orientation = 'portrait' | 'landscape';

export interface ScreenOrientationLock {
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

/** Browsers turn the screen only for an app that has it to itself, and only on what is held in the hand. */
const hasScreen = () =>
  matchMedia('(pointer: coarse)').matches &&
  matchMedia('(display-mode: standalone), (display-mode: fullscreen)').matches;

export const orientationLock: ScreenOrientationLock = {
  canLock: () => typeof screenOrientation()?.lock === 'function' && hasScreen(),
  async lock(orientation) {
    try {
      await screenOrientation()?.lock?.(orientation);
    } catch (error) {
      log.warn('[rotate] lock failed', error);
    }
  },
  unlock() {
    try {
      screenOrientation()?.unlock();
    } catch (error) {
      log.warn('[rotate] unlock failed', error);
    }
  },
  onTurn(listener) {
    const screen = screenOrientation();
    screen?.addEventListener('change', listener);
    return () => screen?.removeEventListener('change', listener);
  },
};
