// A company's limit on remote work, and whether a change would break it. Breaches from before the change aren't
// reported.
import { type CalendarDay, weekdayOfDay } from '../../vocabulary/dates/calendar';
import { calendarDayLabel } from '../../vocabulary/dates/timeLabels';
import { WORK_LIMIT_MAX_REMOTE_DAYS } from '../../vocabulary/limits';
import { WEEK_DISPLAY_ORDER } from '../hours/schedules';
import { WEEKDAY_NAMES } from '../hours/workingRules';
import type { UsualWeek } from './usualWeek';
import {
  overlayWorkDay,
  type WorkDay,
  type WorkLocation,
  workPatternDay,
  workWeeksWithMarks,
} from './workDays';

export interface WorkLimit {
  /** Per week; null: no limit. */
  readonly maxRemoteDays: number | null;
  /** Days on which people are expected at an office. */
  readonly officeWeekdays: readonly number[];
  /** A breach can't be saved; otherwise it only brings a warning. */
  readonly block: boolean;
}
type MaybeLimit = WorkLimit | null | undefined;
type DayOf = (day: CalendarDay) => WorkDay;

const isWholeUpTo = (value: unknown, most: number): value is number =>
  Number.isInteger(value) && Number(value) >= 0 && Number(value) <= most;

const hasWorkLimit = (limit: MaybeLimit): limit is WorkLimit =>
  !!limit && (limit.maxRemoteDays !== null || limit.officeWeekdays.length > 0);

/** Reads the limit from the community's record; null if there is none. */
export function normalizeWorkLimit(value: unknown): WorkLimit | null {
  if (typeof value !== 'object' || value === null) return null;
  const { maxRemoteDays, officeWeekdays, block } = value as Partial<Record<keyof WorkLimit, unknown>>;
  const listed: readonly unknown[] = Array.isArray(officeWeekdays) ? officeWeekdays : [];
  const limit = {
    maxRemoteDays: isWholeUpTo(maxRemoteDays, WORK_LIMIT_MAX_REMOTE_DAYS) ? maxRemoteDays : null,
    officeWeekdays: WEEK_DISPLAY_ORDER.filter((weekday) => listed.includes(weekday)),
    block: block === true,
  };
  return hasWorkLimit(limit) ? limit : null;
}

export function workLimitRefusal(limit: WorkLimit | null): string | null {
  if (!limit) return null;
  if (limit.maxRemoteDays !== null && !isWholeUpTo(limit.maxRemoteDays, WORK_LIMIT_MAX_REMOTE_DAYS))
    return `Pick between 0 and ${WORK_LIMIT_MAX_REMOTE_DAYS} remote days a week.`;
  return limit.officeWeekdays.every((weekday) => isWholeUpTo(weekday, 6)) ? null : 'Pick a weekday.';
}

const isRemoteWork = (location: WorkLocation | null): boolean =>
  location !== null && location.kind !== 'office';

/** How much of the day is remote: nothing, half or all of it. */
const remoteShareOf = ({ day, am, pm }: WorkDay): number =>
  day ? Number(isRemoteWork(day)) : (Number(isRemoteWork(am)) + Number(isRemoteWork(pm))) / 2;

function remoteDays(count: number): string {
  const whole = Math.floor(count);
  const number = `${whole || (count > 0 ? '' : 0)}${count > whole ? '½' : ''}`;
  return `${number} remote ${count === 1 ? 'day' : 'days'}`;
}

const officeDayText = (weekday: number) => `${WEEKDAY_NAMES[weekday]} is an office day at your company.`;
const sum = (shares: readonly number[]) => shares.reduce((all, share) => all + share, 0);

/** How a change would break the limit. `usual`: the usual week, if the change clears marks and falls back to it. */
export function workLimitIssues(
  limit: MaybeLimit,
  days: readonly CalendarDay[],
  before: DayOf,
  after: DayOf,
  usual?: DayOf,
): string[] {
  if (!hasWorkLimit(limit)) return [];
  const { maxRemoteDays, officeWeekdays } = limit;
  const worse = (changed: readonly CalendarDay[], least = 0): number => {
    const of = (dayOf: DayOf) => sum(changed.map((day) => remoteShareOf(dayOf(day))));
    const now = of(after);
    return now > Math.max(least, of(before), usual ? of(usual) : 0) ? now : 0;
  };
  const flagged = new Set(days.filter((day) => worse([day]) > 0).map(weekdayOfDay));
  const officeDays = WEEK_DISPLAY_ORDER.filter((day) => officeWeekdays.includes(day) && flagged.has(day));
  const weeks = maxRemoteDays === null ? [] : workWeeksWithMarks(days, { fromDay: '', toDay: '9999' });
  const overfull = weeks.flatMap((week) => {
    const count = worse(week, maxRemoteDays ?? 0);
    const monday = calendarDayLabel(week[0]!);
    return count > 0
      ? [
          `That makes ${remoteDays(count)} in the week of ${monday} — your company asks for at most ${maxRemoteDays}.`,
        ]
      : [];
  });
  return [...officeDays.map(officeDayText), ...overfull];
}

/** How a new usual week would break the limit, apart from any marks of single days. */
export function workPatternLimitIssues(limit: MaybeLimit, held: UsualWeek, fresh: UsualWeek): string[] {
  if (!hasWorkLimit(limit)) return [];
  const { maxRemoteDays, officeWeekdays } = limit;
  const share = (week: UsualWeek, weekday: number) => remoteShareOf(workPatternDay(week, weekday));
  const officeDays = WEEK_DISPLAY_ORDER.filter(
    (weekday) => officeWeekdays.includes(weekday) && share(fresh, weekday) > share(held, weekday),
  );
  const total = (week: UsualWeek) => sum(WEEK_DISPLAY_ORDER.map((weekday) => share(week, weekday)));
  const count = total(fresh);
  const over = maxRemoteDays !== null && count > Math.max(maxRemoteDays, total(held));
  return [
    ...officeDays.map(officeDayText),
    ...(over
      ? [`Your usual week has ${remoteDays(count)} — your company asks for at most ${maxRemoteDays}.`]
      : []),
  ];
}

/** How a new usual week would break the limit, also in weeks where the member has marked single days. */
export function workPatternChangeIssues(
  limit: MaybeLimit,
  held: UsualWeek,
  fresh: UsualWeek,
  weeks: readonly (readonly CalendarDay[])[],
  own: DayOf,
): string[] {
  const shown =
    (week: UsualWeek): DayOf =>
    (day) =>
      overlayWorkDay(workPatternDay(week, weekdayOfDay(day)), own(day));
  const alone = workPatternLimitIssues(limit, held, fresh);
  return [...new Set([...alone, ...workLimitIssues(limit, weeks.flat(), shown(held), shown(fresh))])];
}

export function workLimitSummary({ maxRemoteDays, officeWeekdays }: WorkLimit): string {
  const names = officeWeekdays.map((weekday) => WEEKDAY_NAMES[weekday]).join(', ');
  return [
    ...(maxRemoteDays === null ? [] : [`At most ${remoteDays(maxRemoteDays)} a week`]),
    ...(names ? [`${names} at the office`] : []),
  ].join(' · ');
}
