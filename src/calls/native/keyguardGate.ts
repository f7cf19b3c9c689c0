// Keeps the app above the phone's lock screen while a call rings or runs, and puts it behind afterwards. For a native
// app only: in a browser the phone always counts as unlocked, and this changes nothing.
import type { AppState } from '../../platform/appState';
import { type Cancel, type Clock, systemClock } from '../../platform/clock';
import { log } from '../../platform/log';
import { createStore } from '../../state/store';
import type * as phoneKeyguard from '../../state/stores/keyguardBridge';

/** Another call may follow the one that just ended; the lock screen doesn't flash up between them. */
const RETURN_SETTLE_MS = 600;
/** Times in ms at which the lock state is read again: the phone may report late that it was unlocked. */
const FOREGROUND_RECHECK_MS: readonly number[] = [250, 500, 750, 1000, 1500, 2000, 3000, 5000];

interface PhoneState {
  readonly locked: boolean;
  /** A call rings or runs. */
  readonly busy: boolean;
  readonly active: boolean;
}

/** "keep" leaves the app above the lock screen until `returnToLockScreen` runs. */
function lockScreenFloat({ locked, busy }: Omit<PhoneState, 'active'>): 'float' | 'keep' | 'sink' {
  if (busy) return 'float';
  return locked ? 'keep' : 'sink';
}

const shouldReturnToLockScreen = ({ locked, busy, active }: PhoneState): boolean => locked && !busy && active;

interface KeyguardRecheckOptions {
  readLocked(): boolean;
  isActive(): boolean;
  write(locked: boolean): void;
  after?(ms: number, action: () => void): Cancel;
  readonly delays?: readonly number[];
}

/** Reads the lock state now and a few times more, until the phone is unlocked or the app leaves the screen. */
function keyguardRecheck({
  readLocked,
  isActive,
  write,
  after = systemClock.setTimer,
  delays = FOREGROUND_RECHECK_MS,
}: KeyguardRecheckOptions) {
  let pending: readonly Cancel[] = [];
  const cancel = () => {
    for (const stop of pending) stop();
    pending = [];
  };
  const check = () => {
    if (!isActive()) return cancel();
    const locked = readLocked();
    if (!locked) cancel();
    write(locked);
  };
  return {
    cancel,
    start(): void {
      cancel();
      write(readLocked());
      pending = delays.map((ms) => after(ms, check));
    },
  };
}

interface KeyguardGateHost {
  readonly keyguard: Pick<
    typeof phoneKeyguard,
    | 'isKeyguardLocked'
    | 'addKeyguardListener'
    | 'moveAppToBack'
    | 'setShowOverLockScreen'
    | 'canSetShowOverLockScreen'
  >;
  readonly appState: AppState;
  readonly clock: Pick<Clock, 'setTimer'>;
  /** Whether the phone's own ringer rings. */
  isRinging(): boolean;
}

export function createKeyguardGate({ keyguard, appState, clock, isRinging }: KeyguardGateHost) {
  const locked = createStore(keyguard.isKeyguardLocked());
  const isActive = () => appState.current() === 'active';
  const recheck = keyguardRecheck({
    readLocked: keyguard.isKeyguardLocked,
    isActive,
    write: locked.set,
    after: clock.setTimer,
  });
  let busy = false;
  let cancelReturn: Cancel = () => {};

  const returnToLockScreen = () => {
    locked.set(keyguard.isKeyguardLocked());
    const now = { locked: locked.get(), busy: busy || isRinging(), active: isActive() };
    const applies = shouldReturnToLockScreen(now);
    log.info(
      `[lifecycle] keyguard hand-back ${applies ? 'applied' : 'skipped'}: locked=${now.locked} busy=${now.busy} active=${now.active}`,
    );
    if (!applies) return;
    if (keyguard.canSetShowOverLockScreen()) keyguard.setShowOverLockScreen(false);
    else keyguard.moveAppToBack({ clearShowWhenLocked: true });
  };

  const decide = () => {
    const float = lockScreenFloat({ locked: locked.get(), busy });
    if (float !== 'keep') keyguard.setShowOverLockScreen(float === 'float');
    cancelReturn();
    cancelReturn = shouldReturnToLockScreen({ locked: locked.get(), busy, active: isActive() })
      ? clock.setTimer(RETURN_SETTLE_MS, returnToLockScreen)
      : () => {};
  };

  return {
    locked,
    /** `next`: a call rings or runs in the app. */
    setBusy(next: boolean): void {
      if (next === busy) return;
      busy = next;
      decide();
    },
    /** Returns the function that ends it. */
    start(): () => void {
      const leaveLocked = locked.subscribe(decide);
      const listener = keyguard.addKeyguardListener(recheck.start);
      const leaveAppState = appState.onChange((phase) => {
        if (phase === 'active') recheck.start();
        else recheck.cancel();
        decide();
      });
      recheck.start();
      decide();
      return () => {
        leaveLocked();
        listener.remove();
        leaveAppState();
        recheck.cancel();
        cancelReturn();
      };
    },
  };
}
