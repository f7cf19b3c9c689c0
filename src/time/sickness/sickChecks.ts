// Checks the days of a sick report.
import { type CalendarDay, isCalendarDay, shiftDay } from '../../vocabulary/dates/calendar';
import { leaveEarliestDay } from '../leave/leaveDays';
import type { SickReport } from '../records';

/** Years for which a company keeps sick records, unless it sets another number. */
const SICK_RETAIN_YEARS = 2;
const SICK_RETAIN_YEARS_MIN = 1;
const SICK_RETAIN_YEARS_MAX = 5;
/** Days before a shorter retention takes effect. */
export const SICK_RETAIN_SHORTEN_GRACE_DAYS = 7;
const MAX_SICK_EXPECTED_BACK_DAYS = 365;

const NO_DATE = 'That is not a valid date.';

export const isSickReportOpen = ({ recoveredDay }: Pick<SickReport, 'recoveredDay'>): boolean =>
  recoveredDay === undefined;

const isSickRetainYears = (value: unknown): value is number =>
  Number.isInteger(value) &&
  (value as number) >= SICK_RETAIN_YEARS_MIN &&
  (value as number) <= SICK_RETAIN_YEARS_MAX;

export const sickRetainYearsOf = (value: unknown): number =>
  isSickRetainYears(value) ? value : SICK_RETAIN_YEARS;

export function sickReportRefusal(
  firstDay: CalendarDay,
  expectedBackDay: CalendarDay | undefined,
  today: CalendarDay,
): string | null {
  if (!isCalendarDay(firstDay)) return NO_DATE;
  if (firstDay > today) return 'A sick report starts today or earlier.';
  const earliest = leaveEarliestDay(today);
  if (firstDay < earliest) return `A sick report can reach back to ${earliest} at the earliest.`;
  if (!expectedBackDay) return null;
  if (!isCalendarDay(expectedBackDay)) return NO_DATE;
  if (expectedBackDay <= firstDay) return 'The day you expect to be back is after the first sick day.';
  const latest = shiftDay(today, MAX_SICK_EXPECTED_BACK_DAYS);
  return expectedBackDay > latest ? `The day you expect to be back is ${latest} at the latest.` : null;
}

/** A first day back that equals the first sick day withdraws the report. */
export function sickRecoveredRefusal(
  firstDay: CalendarDay,
  backDay: CalendarDay,
  today: CalendarDay,
): string | null {
  if (!isCalendarDay(backDay)) return NO_DATE;
  if (backDay < firstDay) return 'The first day back cannot be before the first sick day.';
  return backDay > shiftDay(today, 1) ? 'The first day back is tomorrow at the latest.' : null;
}
