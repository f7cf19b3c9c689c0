// Order and texts for the list of signed-in devices.
import { startOfDay, startOfDayAfter } from '../../../vocabulary/dates/calendar';
import { dateNear, relativeSince } from '../../../vocabulary/dates/timeLabels';
import type { DeviceSession } from '../../../vocabulary/people/people';
import { plural } from '../../../vocabulary/plural';

export const SIGN_OUT_OTHERS_HINT =
  'Signs out every other phone and computer straight away. Any AI tool you connected stops working too.';
export const BOTS_SURVIVE_SIGN_OUT =
  'Signing out everywhere else and changing your password don’t disconnect bots. That’s on purpose, so your own automations don’t stop mid-run.';

/** This device first, then those in use now; each group by last use. */
export const sortSessions = (sessions: readonly DeviceSession[]): readonly DeviceSession[] =>
  [...sessions].sort(
    (a, b) =>
      Number(b.current) - Number(a.current) || Number(b.online) - Number(a.online) || b.lastUsed - a.lastUsed,
  );

export const sessionActivityLabel = ({ online, lastUsed }: DeviceSession, now: number): string =>
  online ? 'Active now' : relativeSince('Active', lastUsed, now);

/** Counts calendar days: who signed in last night didn't do so today. */
function dayWord(ts: number, now: number): string | null {
  if (ts >= startOfDay(now)) return 'today';
  return ts >= startOfDayAfter(now, -1) ? 'yesterday' : null;
}

export const sessionSignedInLabel = (createdAt: number, now: number): string =>
  `Signed in ${dayWord(createdAt, now) ?? `on ${dateNear(createdAt, now)}`}`;

export const sessionMediaKeysLabel = ({ mediaKeysAt }: DeviceSession, now: number): string | null =>
  mediaKeysAt === undefined
    ? null
    : `Can open your pictures since ${dayWord(mediaKeysAt, now) ?? dateNear(mediaKeysAt, now)}`;

export const signOutOthersConfirm = (count: number): string =>
  `This signs out ${plural(count, 'other device')} straight away, and any AI tool you connected stops working. This phone stays signed in.`;

/** Asked before this device signs itself out. */
export const SIGN_OUT = {
  title: 'Sign out of Rozerivu on this phone?',
  body: 'To get back in, you’ll need your email and password.',
  confirm: 'Sign out',
};

/** `sessions` is null while there is no list, or no connection. */
export function devicesSummary(sessions: readonly DeviceSession[] | null): string {
  if (!sessions) return 'Where you’re signed in, and signing out';
  return sessions.length > 1 ? `${sessions.length} signed in` : 'Only this phone';
}
