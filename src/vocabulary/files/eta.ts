/** Time left, in steps coarse enough not to flicker. */
export function formatEta(seconds: number): string {
  if (seconds < 5) return 'a few seconds left';
  if (seconds < 60) return `${Math.ceil(seconds / 5) * 5} s left`;
  if (seconds < 3600) return `${Math.ceil(seconds / 60)} min left`;
  const minutes = Math.ceil((seconds % 3600) / 60);
  if (minutes === 0 || minutes === 60) return `${Math.ceil(seconds / 3600)} h left`;
  return `${Math.floor(seconds / 3600)} h ${minutes} min left`;
}

/** Takes the fraction done and the time in ms; returns the seconds left, or undefined without an estimate. */
export type EtaEstimate = (fraction: number, now: number) => number | undefined;

const SAMPLE_MS = 1000;
const SETTLE_MS = 2000;

/** Smooths the rate, so that one slow second does not make the estimate jump. */
export function etaEstimator(totalBytes: number): EtaEstimate {
  let first: number | undefined;
  let last = { at: 0, bytes: 0 };
  let rate: number | undefined;
  return (fraction, now) => {
    const bytes = Math.min(1, Math.max(0, fraction)) * totalBytes;
    if (first === undefined) {
      first = now;
      last = { at: now, bytes };
      return undefined;
    }
    const elapsed = now - last.at;
    if (elapsed >= SAMPLE_MS) {
      const current = Math.max(0, bytes - last.bytes) / (elapsed / 1000);
      rate = rate === undefined ? current : 0.7 * rate + 0.3 * current;
      last = { at: now, bytes };
    }
    if (!rate || now - first < SETTLE_MS) return undefined;
    return Math.max(0, totalBytes - bytes) / rate;
  };
}
