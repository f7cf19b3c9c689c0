import { type RefObject, useEffect, useLayoutEffect } from 'react';
import { appState } from '../../../platform/appState';
import { systemClock } from '../../../platform/clock';
import { log } from '../../../platform/log';
import { isForeground } from '../../../state/hooks/useIsForeground';
import { useLatest } from '../../../state/hooks/useLatest';
import * as keyguard from '../../../state/stores/keyguardBridge';
import { BACK_LAYER, topBackLayer } from '../../overlays/backLayers';
import type { InputHandle } from '../host';
import { systemKeyboard } from '../systemKeyboard';
import { startKeyboardDriver } from './driver';
import { KeyboardRestore } from './restore';

const restore = new KeyboardRestore({
  host: systemKeyboard,
  log,
  isActive: isForeground,
  isLocked: keyguard.isKeyguardLocked,
  topBackLayer,
  composerLayer: BACK_LAYER.composerPanel,
});

function useKeyboardResumeReset(): void {
  useEffect(() => {
    if (!systemKeyboard.needsRestore) return;
    return startKeyboardDriver({
      host: systemKeyboard,
      restore,
      clock: systemClock,
      log,
      appState,
      keyguard,
    });
  }, []);
}

/** Has to be rendered once, for as long as the app runs. */
export function KeyboardResumeReset(): null {
  useKeyboardResumeReset();
  return null;
}

/** Focuses the field again when the app returns, if its keyboard was open. */
export function useRestoreKeyboardOnResume(
  input: RefObject<InputHandle | null>,
  restoreKey: string,
  blocked: boolean,
): void {
  const key = useLatest(restoreKey);
  const covered = useLatest(blocked);
  // The cleanup of a layout effect runs while the input is still mounted.
  useLayoutEffect(() => {
    if (!systemKeyboard.needsRestore) return;
    return restore.register({ ref: input, key, blocked: covered });
  }, [input, key, covered]);
}
