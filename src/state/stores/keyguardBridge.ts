// The lock screen and the keyboard's height, known to native apps only. In a browser, functions give their fallback.
import { type Keyguard, keyguard } from '../../platform/native/keyguard';

/** Without the module the phone reads as unlocked, and every action does nothing. */
export const createKeyguardBridge = (native: Keyguard | null) => ({
  isKeyguardLocked: (): boolean => native?.isLocked() ?? false,
  /** An event is a cue to read the state again. */
  addKeyguardListener: (listener: (locked: boolean) => void): { remove(): void } => ({
    remove: native?.onChange(listener) ?? (() => {}),
  }),
  moveAppToBack: ({ clearShowWhenLocked }: { readonly clearShowWhenLocked: boolean }): void =>
    native?.moveToBack(clearShowWhenLocked),
  setShowOverLockScreen: (show: boolean): void => native?.setShowWhenLocked?.(show),
  canSetShowOverLockScreen: (): boolean => typeof native?.setShowWhenLocked === 'function',
  canMeasureImeHeight: (): boolean => typeof native?.imeHeight === 'function',
  /** -1 when it was not measured. */
  measureImeHeight: async (): Promise<number> => {
    try {
      return (await native?.imeHeight?.()) ?? -1;
    } catch {
      return -1;
    }
  },
});

export const {
  isKeyguardLocked,
  addKeyguardListener,
  moveAppToBack,
  setShowOverLockScreen,
  canSetShowOverLockScreen,
  canMeasureImeHeight,
  measureImeHeight,
} = createKeyguardBridge(keyguard);
