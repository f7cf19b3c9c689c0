// Texts about a request to start somebody's secret chats fresh, also for people who are not signed in.
import { DAY_MS, MINUTE_MS } from '../../vocabulary/dates/calendar';
import { relativeRemaining } from '../../vocabulary/dates/timeLabels';

export const SECRET_RESET_UNCHECKED =
  'Couldn’t check whether someone asked to start your secret chats fresh. Trying again later.';

/** Rounds down, but right after the request, the announced three days must not read as two. */
export function secretResetWhen(landsAt: number, now = Date.now()): string {
  const isDaysAway = landsAt - now >= 2 * DAY_MS;
  return relativeRemaining('Takes effect', landsAt + (isDaysAway ? 5 * MINUTE_MS : 0), now, 'long');
}

export const secretPendingResetBanner = (landsAt: number, now = Date.now()) => ({
  message: `Someone asked to start your secret chats fresh. ${secretResetWhen(landsAt, now)}. If that wasn’t you, stop it, then change your password.`,
  cancel: 'Stop this reset',
  cancelling: 'Stopping…',
  cancelled: 'Cancelled. Change your password if you didn’t ask for it.',
  failed: 'Couldn’t stop it from here. Try again, or stop it from another of your devices.',
});
