// Days without a time, and the device's own days. Days of a named zone are in `zones`.
import type { ZoneClock } from '../../platform/locale';

/** A date as YYYY-MM-DD. Fixed in width, so comparing the texts orders the dates. */
export type CalendarDay = string;
/** A date as YYYYMMDD. */
export type CompactDayKey = string;
/** Whole days since 1970-01-01, negative before it. */
export type DayNumber = number;
/** A set of weekdays: bit 0 is Sunday, bit 6 Saturday. */
export type WeekdayMask = number;
/** Both days included. */
export interface DaySpan {
  readonly fromDay: CalendarDay;
  readonly toDay: CalendarDay;
}
/** A wall clock as YYYY-MM-DDTHH:MM. */
export type DateTimeValue = string;

export const MINUTE_MS = 60_000;
export const HOUR_MS = 3_600_000;
export const DAY_MS = 86_400_000;
/** Weeks begin on Monday. */
export const DEFAULT_FIRST_WEEKDAY = 1;
const MAX_SPAN_STEPS = 62;

export const pad2 = (n: number): string => String(n).padStart(2, '0');

export const calendarDayOf = (year: number, month: number, day: number): CalendarDay =>
  `${year}-${pad2(month)}-${pad2(day)}`;

// The device's days. They are counted by the calendar's fields: a day is not always 24 hours long.

export function startOfDay(ts: number): number {
  return new Date(ts).setHours(0, 0, 0, 0);
}

export function dayKey(ts: number): CalendarDay {
  const date = new Date(ts);
  return calendarDayOf(date.getFullYear(), date.getMonth() + 1, date.getDate());
}

export function isSameLocalDay(a: number, b: number): boolean {
  return dayKey(a) === dayKey(b);
}

function daysInMonth(ts: number): number {
  const date = new Date(ts);
  date.setHours(12);
  date.setMonth(date.getMonth() + 1, 0);
  return date.getDate();
}

/** The same wall-clock time `days` calendar days later. */
function addDaysLocal(ts: number, days: number): number {
  const date = new Date(ts);
  return date.setDate(date.getDate() + days);
}

/** The same day `months` later, or the last day of a month that is too short for it. */
export function addMonthsClamped(ts: number, months: number): number {
  const date = new Date(ts);
  const first = new Date(date.getFullYear(), date.getMonth() + months, 1, 12);
  const day = Math.min(date.getDate(), daysInMonth(first.getTime()));
  // One step for all fields: a stop on the way could fall into a clock change and shift the hour.
  return date.setFullYear(first.getFullYear(), first.getMonth(), day);
}

/** The first moment of the day `days` after the one that `ts` lies in. */
export function startOfDayAfter(ts: number, days: number): number {
  return startOfDay(addDaysLocal(startOfDay(ts), days));
}

export function msUntilNextLocalMidnight(ts: number): number {
  return startOfDayAfter(ts, 1) - ts;
}

/** The 42 days of a month page, each as its local midnight. */
export function monthGridDays(ts: number, firstWeekday = DEFAULT_FIRST_WEEKDAY): number[] {
  const date = new Date(ts);
  const monthStart = startOfDayAfter(ts, 1 - date.getDate());
  const back = (new Date(monthStart).getDay() - firstWeekday + 7) % 7;
  return Array.from({ length: 42 }, (_, i) => startOfDayAfter(monthStart, i - back));
}

/** Every local day that the span touches. A span that ends at midnight leaves that day out. */
export function daySpanKeys(start: number, end: number): CalendarDay[] {
  const keys = [dayKey(start)];
  let day = start;
  for (let i = 0; i < MAX_SPAN_STEPS; i++) {
    day = startOfDayAfter(day, 1);
    if (!(day < end)) break;
    keys.push(dayKey(day));
  }
  return keys;
}

// Calendar days and day numbers, which know no zone.

export function isCalendarDay(text: string): boolean {
  if (!/^\d{4}-\d{2}-\d{2}$/.test(text)) return false;
  const year = Number(text.slice(0, 4));
  return year >= 1900 && year <= 2999 && calendarDayFromDayNumber(dayNumberFromCalendarDay(text)) === text;
}

/** Fields out of their range carry over: 30 February is 1 or 2 March. */
export function dayNumber(year: number, month: number, day: number): DayNumber {
  // `Date.UTC` would take the years 0 to 99 for 1900 to 1999.
  return new Date(0).setUTCFullYear(year, month - 1, day) / DAY_MS;
}

export function dayNumberFromKey(key: CompactDayKey): DayNumber {
  return dayNumber(Number(key.slice(0, 4)), Number(key.slice(4, 6)), Number(key.slice(6, 8)));
}

export function dayNumberFromCalendarDay(day: CalendarDay): DayNumber {
  return dayNumber(Number(day.slice(0, 4)), Number(day.slice(5, 7)), Number(day.slice(8, 10)));
}

export function calendarDayFromDayNumber(n: DayNumber): CalendarDay {
  const date = new Date(n * DAY_MS);
  return calendarDayOf(date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate());
}

export const compareDays = (a: CalendarDay, b: CalendarDay): number => (a < b ? -1 : a > b ? 1 : 0);
export const earlierDay = (a: CalendarDay, b: CalendarDay): CalendarDay => (compareDays(a, b) <= 0 ? a : b);
export const laterDay = (a: CalendarDay, b: CalendarDay): CalendarDay => (compareDays(a, b) >= 0 ? a : b);

/** The day that many days later, or earlier when negative. */
export function shiftDay(day: CalendarDay, days: number): CalendarDay {
  return calendarDayFromDayNumber(dayNumberFromCalendarDay(day) + days);
}

/** Every day from the first to the last, both included. */
export function daysBetween(fromDay: CalendarDay, toDay: CalendarDay): CalendarDay[] {
  const first = dayNumberFromCalendarDay(fromDay);
  const count = Math.max(0, dayNumberFromCalendarDay(toDay) - first + 1);
  return Array.from({ length: count }, (_, i) => calendarDayFromDayNumber(first + i));
}

export function weekdayOfDay(day: CalendarDay): number {
  return weekdayOfDayNumber(dayNumberFromCalendarDay(day));
}

export function weekdayOfDayNumber(n: DayNumber): number {
  return (((n + 4) % 7) + 7) % 7;
}

export function weekStartDayNumber(n: DayNumber, firstWeekday = DEFAULT_FIRST_WEEKDAY): DayNumber {
  return n - ((weekdayOfDayNumber(n) - firstWeekday + 7) % 7);
}

export const weekdayBit = (weekday: number): WeekdayMask => 1 << weekday;

export const maskHasWeekday = (mask: WeekdayMask, weekday: number): boolean =>
  (mask & weekdayBit(weekday)) !== 0;

// Date and time as typed into a field.

const DATE_TIME = /^(\d{4})-(\d{2})-(\d{2})T(\d{2}):(\d{2})(?::(\d{2}))?$/;

interface DateTimeFields extends Readonly<ZoneClock> {
  /** The text up to the minutes. The parsed time must format back to it; otherwise the clock never shows that time. */
  readonly value: DateTimeValue;
}

export function readDateTimeFields(text: string): DateTimeFields | undefined {
  const match = DATE_TIME.exec(text.trim());
  if (!match) return undefined;
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0] = match
    .slice(1)
    .map((digits) => Number(digits ?? 0));
  return { value: match[0].slice(0, 16), year, month, day, hour, minute, second };
}

export function toLocalDateTimeValue(ts: number): DateTimeValue {
  const date = new Date(ts);
  return `${dayKey(ts)}T${pad2(date.getHours())}:${pad2(date.getMinutes())}`;
}

/** Refuses what the local clock never shows: impossible dates, and times that a clock change skips. */
export function parseLocalDateTimeValue(text: string): number | undefined {
  const f = readDateTimeFields(text);
  if (!f) return undefined;
  const ts = new Date(f.year, f.month - 1, f.day, f.hour, f.minute, f.second).getTime();
  return toLocalDateTimeValue(ts) === f.value ? ts : undefined;
}
