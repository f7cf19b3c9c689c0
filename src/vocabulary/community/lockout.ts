// How long a member who was removed cannot come back.
import { plural } from '../plural';

export const KICK_LOCKOUT_PRESETS: readonly { readonly label: string; readonly ms: number }[] = [
  { label: '1 hour', ms: 3_600_000 },
  { label: '1 day', ms: 86_400_000 },
  { label: '1 week', ms: 604_800_000 },
  { label: '30 days', ms: 2_592_000_000 },
];

export const MIN_KICK_LOCKOUT_MS = 60_000;
export const MAX_KICK_LOCKOUT_MS = 2_592_000_000;

/** Null stands for no lockout. */
export function clampKickLockoutMs(ms?: number | null): number | null {
  if (ms == null || !Number.isFinite(ms) || ms <= 0) return null;
  return Math.min(Math.max(Math.trunc(ms), MIN_KICK_LOCKOUT_MS), MAX_KICK_LOCKOUT_MS);
}

/** Rounded up, so that the time named is never too short. */
export function lockoutRemainingText(lockedUntil: number, now: number): string {
  const left = Math.max(0, lockedUntil - now);
  const minutes = Math.max(1, Math.ceil(left / 60_000));
  if (minutes < 60) return plural(minutes, 'minute');
  const hours = Math.ceil(left / 3_600_000);
  return hours < 24 ? plural(hours, 'hour') : plural(Math.ceil(left / 86_400_000), 'day');
}

/** A lockout until null has no end. */
export function isLockoutActive(lockedUntil: number | null, now: number): boolean {
  return lockedUntil === null || lockedUntil > now;
}
