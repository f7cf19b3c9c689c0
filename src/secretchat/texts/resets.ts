// What is said of a request to start somebody's secret chats fresh, also to people who are not signed in.
import { relativeRemaining } from '../../vocabulary/dates/timeLabels';

export const SECRET_RESET_UNCHECKED =
  'Couldn’t check whether someone asked to start your secret chats fresh. Trying again later.';

export const secretResetWhen = (landsAt: number, now = Date.now()): string =>
  relativeRemaining('Takes effect', landsAt, now, true);

export const secretPendingResetBanner = (landsAt: number, now = Date.now()) => ({
  message: `Someone asked to start your secret chats fresh. ${secretResetWhen(landsAt, now)}. If that wasn’t you, stop it, then change your password.`,
  cancel: 'Stop this reset',
  cancelling: 'Stopping…',
  cancelled: 'Cancelled. Change your password if you didn’t ask for it.',
  failed: 'Couldn’t stop it from here. Try again, or stop it from another of your devices.',
});
