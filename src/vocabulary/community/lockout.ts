// How long a member who was removed cannot come back.
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../dates/calendar';
import { plural } from '../plural';

export const KICK_LOCKOUT_PRESETS: readonly { readonly label: string; readonly ms: number }[] = [
  { label: '1 hour', ms: HOUR_MS },
  { label: '1 day', ms: DAY_MS },
  { label: '1 week', ms: 7 * DAY_MS },
  { label: '30 days', ms: 30 * DAY_MS },
];

const MIN_KICK_LOCKOUT_MS = MINUTE_MS;
const MAX_KICK_LOCKOUT_MS = 30 * DAY_MS;

/** Null stands for no lockout. */
export function clampKickLockoutMs(ms?: number | null): number | null {
  if (ms == null || !Number.isFinite(ms) || ms <= 0) return null;
  return Math.min(Math.max(Math.trunc(ms), MIN_KICK_LOCKOUT_MS), MAX_KICK_LOCKOUT_MS);
}

/** Rounded up, so that the time named is never too short. */
export function lockoutRemainingText(lockedUntil: number, now: number): string {
  const left = Math.max(0, lockedUntil - now);
  const minutes = Math.max(1, Math.ceil(left / MINUTE_MS));
  if (minutes < 60) return plural(minutes, 'minute');
  const hours = Math.ceil(left / HOUR_MS);
  return hours < 24 ? plural(hours, 'hour') : plural(Math.ceil(left / DAY_MS), 'day');
}

/** A `lockedUntil` of null means a lockout without end. */
export function isLockoutActive(lockedUntil: number | null, now: number): boolean {
  return lockedUntil === null || lockedUntil > now;
}
