// How a holiday recurs from year to year, for editing calendars. No screen uses this yet.
import {
  type CalendarDay,
  calendarDayOf,
  dayNumber,
  isCalendarDay,
  weekdayOfDayNumber,
} from '../../vocabulary/dates/calendar';

const HOLIDAY_EVERY_N_MAX = 50;

/** For holidays from a country's list. */
type TemplateRecurrence =
  | { readonly kind: 'every' }
  /** Every `n` years, starting with `fromYear`. */
  | { readonly kind: 'everyN'; readonly n: number; readonly fromYear: number }
  /** A holiday on the list that the company doesn't observe. */
  | { readonly kind: 'never' };

/** For holidays that the company adds itself. */
type CompanyRecurrence =
  | { readonly kind: 'fixed'; readonly month: number; readonly day: number }
  /** `n`: the first to the fourth such weekday of the month, or -1 for the last. */
  | { readonly kind: 'nth'; readonly month: number; readonly weekday: number; readonly n: number }
  | { readonly kind: 'once'; readonly dayKey: CalendarDay };

export type HolidayRecurrence = TemplateRecurrence | CompanyRecurrence;

const isTemplateRecurrence = (rule: HolidayRecurrence): rule is TemplateRecurrence =>
  rule.kind === 'every' || rule.kind === 'everyN' || rule.kind === 'never';

function holidayDayKey(year: number, month: number, day: number): CalendarDay | null {
  const key = calendarDayOf(year, month, day);
  return isCalendarDay(key) ? key : null;
}

export function nthWeekdayOfMonth(
  year: number,
  month: number,
  weekday: number,
  n: number,
): CalendarDay | null {
  if (n === -1) {
    const last = dayNumber(year, month + 1, 0);
    const length = last - dayNumber(year, month, 0);
    return holidayDayKey(year, month, length - ((weekdayOfDayNumber(last) - weekday + 7) % 7));
  }
  const first = weekdayOfDayNumber(dayNumber(year, month, 1));
  return holidayDayKey(year, month, 1 + ((weekday - first + 7) % 7) + (n - 1) * 7);
}

export function templateRuleOccurs(rule: TemplateRecurrence, year: number): boolean {
  if (rule.kind !== 'everyN') return rule.kind === 'every';
  return year >= rule.fromYear && (year - rule.fromYear) % rule.n === 0;
}

export function companyRuleDay(rule: CompanyRecurrence, year: number): CalendarDay | null {
  if (rule.kind === 'fixed') return holidayDayKey(year, rule.month, rule.day);
  if (rule.kind === 'nth') return nthWeekdayOfMonth(year, rule.month, rule.weekday, rule.n);
  return isCalendarDay(rule.dayKey) && Number(rule.dayKey.slice(0, 4)) === year ? rule.dayKey : null;
}

const isWhole = (value: number, least: number, most: number): boolean =>
  Number.isInteger(value) && value >= least && value <= most;

const NO_DATE = 'That is not a valid date.';
/** Dates are checked in a leap year, so that 29 February is valid. */
const LEAP_YEAR = 2024;

export function recurrenceRefusal(
  rule: HolidayRecurrence,
  scope: 'template' | 'company',
): string | undefined {
  if (isTemplateRecurrence(rule)) {
    if (scope === 'company') return 'A company day repeats on a date or a weekday, or happens once.';
    if (rule.kind !== 'everyN') return undefined;
    if (!isWhole(rule.n, 2, HOLIDAY_EVERY_N_MAX)) return `"Every N years" takes 2 to ${HOLIDAY_EVERY_N_MAX}.`;
    return isWhole(rule.fromYear, 1900, 2200) ? undefined : 'That starting year is not one this can hold.';
  }
  if (scope === 'template')
    return 'A day from the country list repeats every year, every few years, or never.';
  if (rule.kind === 'fixed') {
    const exists =
      isWhole(rule.month, 1, 12) &&
      isWhole(rule.day, 1, 31) &&
      holidayDayKey(LEAP_YEAR, rule.month, rule.day);
    return exists ? undefined : NO_DATE;
  }
  if (rule.kind === 'once') return isCalendarDay(rule.dayKey) ? undefined : NO_DATE;
  if (!isWhole(rule.month, 1, 12)) return 'That is not a valid month.';
  if (!isWhole(rule.weekday, 0, 6)) return 'That is not a valid weekday.';
  return rule.n === -1 || isWhole(rule.n, 1, 4) ? undefined : 'Pick the first to the fourth, or the last.';
}
