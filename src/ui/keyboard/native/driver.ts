// For a native app only; never runs in a browser, which handles its keyboard itself. Closes the keyboard when the app
// goes to the background, compares the readings of its state in pairs of samples, and has the focus restored
// afterwards.
import type { Cancel, Clock } from '../../../platform/clock';
import type { Log } from '../../../platform/log';
import type { KeyboardHost } from '../host';
import { type KeyboardEdge, keyboardReconcileAction } from './reconcile';
import { canRestoreEarly, type KeyboardRestore } from './restore';

const RESUME_SETTLE_MS = 900;
const HIDE_SETTLE_MS = 500;
const SHOW_SETTLE_MS = 500;
/** Time between the two samples of a pair, and before another pair. */
const STALL_SAMPLE_MS = 120;
const MAX_RECHECKS = 4;
const RESTORE_EARLY_MS = 250;

type DriverSurroundings = {
  readonly host: KeyboardHost;
  readonly restore: KeyboardRestore;
  readonly clock: Clock;
  readonly log: Pick<Log, 'info'>;
  readonly appState: { current(): string; onChange(listener: (state: string) => void): Cancel };
  readonly keyguard: {
    isKeyguardLocked(): boolean;
    canMeasureImeHeight(): boolean;
    measureImeHeight(): Promise<number>;
  };
};

type Chain = { generation: number; cancel: Cancel };
const idle = (): Chain => ({ generation: 0, cancel: () => {} });

/** Returns the function that stops it. */
export function startKeyboardDriver(around: DriverSurroundings): Cancel {
  const { host, restore, clock, log, appState, keyguard } = around;
  const chains: Record<KeyboardEdge, Chain> = { resume: idle(), hide: idle(), show: idle() };
  let cancelEarly: Cancel = () => {};
  const isActive = () => appState.current() === 'active';

  const stop = (chain: Chain) => {
    chain.cancel();
    chain.generation++;
  };
  const stopAll = () => {
    Object.values(chains).forEach(stop);
    cancelEarly();
  };

  function sample(edge: KeyboardEdge, wait: number, rechecks = 0) {
    const chain = chains[edge];
    stop(chain);
    const { generation } = chain;
    const isLive = () => chain.generation === generation && isActive();
    /** Null if the chain was stopped meanwhile. */
    const read = async () => {
      if (!isLive()) return null;
      const ime = await keyguard.measureImeHeight();
      return isLive() ? { ime, height: host.height(), visible: host.isVisible() } : null;
    };
    chain.cancel = clock.setTimer(wait, async () => {
      const first = await read();
      if (!first) return;
      chain.cancel = clock.setTimer(STALL_SAMPLE_MS, async () => {
        const second = await read();
        if (!second) return;
        const action = keyboardReconcileAction({
          edge,
          before: first.height,
          after: second.height,
          measuredBefore: first.visible,
          measuredAfter: second.visible,
          imeBefore: first.ime,
          imeAfter: second.ime,
        });
        if (action === 'wait' && rechecks < MAX_RECHECKS) {
          sample(edge, STALL_SAMPLE_MS, rechecks + 1);
          return;
        }
        if (action !== 'wait' && action !== 'none') {
          const library = Math.round(Math.abs(second.height));
          log.info(
            `[kbreconcile] ${edge}: ${action} (library ${library}dp, window ${Math.round(second.ime)}dp)`,
          );
        }
        if (edge === 'resume') restore.apply(action);
      });
    });
  }

  const ends = [
    appState.onChange((state) => {
      if (state === 'background') {
        restore.capture(host.height());
        host.dismiss();
        stopAll();
      } else if (state === 'active') {
        host.dismiss();
        stopAll();
        sample('resume', RESUME_SETTLE_MS);
        if (!restore.hasPending()) return;
        cancelEarly = clock.setTimer(RESTORE_EARLY_MS, () => {
          if (isActive() && canRestoreEarly(host.height(), keyguard.isKeyguardLocked())) {
            restore.apply('early');
          }
        });
      }
    }),
    host.onHidden(() => sample('hide', HIDE_SETTLE_MS)),
  ];
  // Whether a shown keyboard is real can be told only by the window's height.
  if (keyguard.canMeasureImeHeight()) ends.push(host.onShown(() => sample('show', SHOW_SETTLE_MS)));

  return () => {
    for (const end of ends) end();
    stopAll();
  };
}
