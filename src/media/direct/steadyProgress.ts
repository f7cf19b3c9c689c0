import type { Cancel, Clock } from '../../platform/clock';
import { etaEstimator } from '../../vocabulary/files/eta';

const STEP_MS = 150;
/** After this long without progress, no remaining time is given. */
const ETA_SILENCE_MS = 4000;

export interface SteadyProgress {
  report(fraction: number): void;
  stop(): void;
}

/** Reports a transfer's progress no more often than a screen needs, with the seconds that are left. */
export function steadyProgress(
  clock: Clock,
  bytes: number,
  tell: (fraction: number, eta: number | null) => void,
): SteadyProgress {
  const estimate = etaEstimator(bytes);
  let last = { percent: -1, at: 0 };
  let stopSilence: Cancel = () => {};
  return {
    report(fraction) {
      const now = clock.monotonic();
      const eta = estimate(fraction, now);
      const percent = Math.floor(fraction * 100);
      if (percent === last.percent && now - last.at < STEP_MS) return;
      last = { percent, at: now };
      stopSilence();
      if (fraction < 1) stopSilence = clock.setTimer(ETA_SILENCE_MS, () => tell(fraction, null));
      tell(fraction, eta === undefined ? null : Math.round(eta));
    },
    stop: () => stopSilence(),
  };
}
