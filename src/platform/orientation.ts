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

const isHandheld = () => matchMedia('(pointer: coarse)').matches;

export const orientationLock: ScreenOrientationLock = {
  canLock: () =>
    typeof screenOrientation()?.lock === 'function' && document.fullscreenEnabled && isHandheld(),
  async lock(orientation) {
    try {
      // Chromium turns the screen only for a page that fills it, which an installed app doesn't do by itself.
      if (!document.fullscreenElement) await document.documentElement.requestFullscreen();
      await screenOrientation()?.lock?.(orientation);
    } catch (error) {
      log.warn('[rotate] lock failed', error);
    }
  },
  async unlock() {
    try {
      screenOrientation()?.unlock();
      if (document.fullscreenElement) await document.exitFullscreen();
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
