// Dates and times as people read them. The words are English; names of months and weekdays, and the
// order of a date's parts, are the device's. No screen uses `monthName`, `calendarRangeTitle`, `calendarDayShortLabel`,
// `occurrenceRangeLabel` and `zonedOccurrenceRangeLabel` yet.
import { type DateFields, formatDate } from '../../platform/locale';
import { plural } from '../plural';
import {
  type CalendarDay,
  DAY_MS,
  DEFAULT_FIRST_WEEKDAY,
  dayKey,
  dayNumberFromCalendarDay,
  isSameLocalDay,
  pad2,
  startOfDay,
  startOfDayAfter,
} from './calendar';
import { isValidTimeZone, type ZonedDateParts, zonedDateParts } from './zones';

export { numericDate } from '../../platform/locale';

const DAY_MONTH: DateFields = { day: 'numeric', month: 'short' };
const DAY_MONTH_YEAR: DateFields = { ...DAY_MONTH, year: 'numeric' };

export const shortDate = (ts: number): string => formatDate(ts, DAY_MONTH);
export const fullDate = (ts: number): string => formatDate(ts, DAY_MONTH_YEAR);
export const monthYear = (ts: number): string => formatDate(ts, { month: 'long', year: 'numeric' });
export const monthName = (ts: number): string => formatDate(ts, { month: 'long' });
export const weekdayShort = (ts: number): string => formatDate(ts, { weekday: 'short' });

export function timeLabel(ts: number): string {
  const date = new Date(ts);
  return `${pad2(date.getHours())}:${pad2(date.getMinutes())}`;
}

const sameYear = (a: number, b: number) => new Date(a).getFullYear() === new Date(b).getFullYear();

/** Whole calendar days between two midnights; rounded, as a clock change makes a day an hour longer or shorter. */
const daysBetween = (from: number, to: number) => Math.round((to - from) / DAY_MS);

const shortWeekdayName = (weekday: number) =>
  // 4 January 1970 was a Sunday.
  formatDate((3 + weekday) * DAY_MS, { weekday: 'short' }, { utc: true });

export function weekdayLabels(firstWeekday = DEFAULT_FIRST_WEEKDAY): string[] {
  return Array.from({ length: 7 }, (_, i) => shortWeekdayName((firstWeekday + i) % 7));
}

/** The divider above a day's messages; `today` is the midnight that starts the current day. */
export function dayLabel(ts: number, today: number): string {
  const days = daysBetween(startOfDay(ts), today);
  if (days <= 0) return 'Today';
  if (days === 1) return 'Yesterday';
  const fields: DateFields = { day: 'numeric', month: 'long' };
  if (days < 7) fields.weekday = 'long';
  if (!sameYear(ts, today)) fields.year = 'numeric';
  return formatDate(ts, fields);
}

/** Names the year only when `now` lies in another one. */
export const dateNear = (ts: number, now: number): string =>
  sameYear(ts, now) ? shortDate(ts) : fullDate(ts);

/** The time in the list of conversations, and of a search result. */
export function railTimeLabel(ts: number, now: number): string {
  if (ts >= startOfDay(now)) return timeLabel(ts);
  return ts >= startOfDayAfter(now, -6) ? weekdayShort(ts) : dateNear(ts, now);
}

/** The time after "Seen", and the time of a pinned message. */
export function seenTimeLabel(ts: number, now: number): string {
  if (ts >= startOfDay(now)) return timeLabel(ts);
  if (ts >= startOfDayAfter(now, -1)) return `yesterday ${timeLabel(ts)}`;
  if (ts >= startOfDayAfter(now, -6)) return `${weekdayShort(ts)} ${timeLabel(ts)}`;
  return dateNear(ts, now);
}

/** The time after "until". */
export function untilTimeLabel(ts: number, now: number): string {
  if (ts < startOfDayAfter(now, 1)) return timeLabel(ts);
  if (ts < startOfDayAfter(now, 2)) return `tomorrow ${timeLabel(ts)}`;
  if (ts < startOfDayAfter(now, 7)) return `${weekdayShort(ts)} ${timeLabel(ts)}`;
  return dateNear(ts, now);
}

/** The title of a calendar page that shows the days from `first` to `last`. */
export function calendarRangeTitle(first: number, last: number): string {
  const month = (ts: number) => formatDate(ts, { month: 'short' });
  const year = (ts: number) => formatDate(ts, { year: 'numeric' });
  if (!sameYear(first, last)) return `${month(first)} ${year(first)} – ${month(last)} ${year(last)}`;
  if (new Date(first).getMonth() === new Date(last).getMonth()) return monthYear(first);
  return `${month(first)} – ${month(last)} ${year(last)}`;
}

/** Names the year only when `other` lies in another one. */
export function calendarDayLabel(day: CalendarDay, other?: CalendarDay): string {
  const fields = other && other.slice(0, 4) !== day.slice(0, 4) ? DAY_MONTH_YEAR : DAY_MONTH;
  return formatCalendarDay(day, { weekday: 'short', ...fields });
}

export function calendarDayShortLabel(day: CalendarDay): string {
  return formatCalendarDay(day, DAY_MONTH);
}

// Read and written in UTC, a day without a time stays the same day on every device.
const formatCalendarDay = (day: CalendarDay, fields: DateFields) =>
  formatDate(dayNumberFromCalendarDay(day) * DAY_MS, fields, { utc: true });

export function relativeSince(prefix: string, ts: number, now: number): string {
  const minutes = Math.floor(Math.max(0, now - ts) / 60_000);
  if (minutes < 1) return `${prefix} just now`;
  if (minutes < 60) return `${prefix} ${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return `${prefix} ${hours}h ago`;
  const days = daysBetween(startOfDay(ts), startOfDay(now));
  if (days <= 1) return `${prefix} yesterday`;
  return days < 7 ? `${prefix} ${days}d ago` : `${prefix} on ${dateNear(ts, now)}`;
}

export function relativeUntil(prefix: string, ts: number, now: number): string {
  const minutes = Math.floor((ts - now) / 60_000);
  if (minutes < 1) return `${prefix} now`;
  if (minutes < 60) return `${prefix} in ${minutes}m`;
  const days = daysBetween(startOfDay(now), startOfDay(ts));
  if (days === 0) return `${prefix} in ${Math.floor(minutes / 60)}h`;
  if (days === 1) return `${prefix} tomorrow`;
  return days < 7 ? `${prefix} in ${days}d` : `${prefix} on ${shortDate(ts)}`;
}

/** Hours up to 47, days from 48 hours on. */
export function relativeRemaining(
  prefix: string,
  ts: number,
  now: number,
  units: 'short' | 'long' = 'short',
): string {
  const minutes = Math.floor((ts - now) / 60_000);
  if (minutes < 1) return `${prefix} now`;
  const [n, unit] =
    minutes < 60
      ? [minutes, 'minute']
      : minutes < 2880
        ? [Math.floor(minutes / 60), 'hour']
        : [Math.floor(minutes / 1440), 'day'];
  return `${prefix} in ${units === 'long' ? plural(n, unit) : `${n}${unit.charAt(0)}`}`;
}

/** "17:30 – 19:00", with the dates where they differ. */
export function timeRangeLabel(start: number, end: number): string {
  const time = (ts: number) => (isSameLocalDay(start, end) ? '' : `${shortDate(ts)} `) + timeLabel(ts);
  return `${time(start)} – ${time(end)}`;
}

/** "Wed 30 Dec, 17:30 – 19:00". Names the year only when `today` lies in another one. */
export function dayAndTimeRangeLabel(start: number, end: number, today?: CalendarDay): string {
  const dayAndTime = (ts: number) => `${calendarDayLabel(dayKey(ts), today)}, ${timeLabel(ts)}`;
  return `${dayAndTime(start)} – ${isSameLocalDay(start, end) ? timeLabel(end) : dayAndTime(end)}`;
}

/** "18:30 in Berlin"; undefined for an unknown zone, and for one whose clock shows the same as the device's. */
export function timeElsewhereLabel(ts: number, zone: string): string | undefined {
  if (!isValidTimeZone(zone)) return undefined;
  const there = zonedDateParts(ts, zone);
  const time = `${pad2(there.hour)}:${pad2(there.minute)}`;
  const isSameDay = there.day === new Date(ts).getDate();
  if (isSameDay && time === timeLabel(ts)) return undefined;
  const city = zone.slice(zone.lastIndexOf('/') + 1).replaceAll('_', ' ');
  return `${isSameDay ? '' : `${shortWeekdayName(there.weekday)} `}${time} in ${city}`;
}

export function occurrenceRangeLabel(start: number, end: number): string {
  const until = isSameLocalDay(start, end) ? timeLabel(end) : `${shortDate(end)} ${timeLabel(end)}`;
  return `${weekdayShort(start)} ${shortDate(start)} · ${timeLabel(start)} – ${until}`;
}

const ENGLISH_MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** The range on the clock of the event's own zone. */
export function zonedOccurrenceRangeLabel(start: number, end: number, zone: string): string {
  const a = zonedDateParts(start, zone);
  const b = zonedDateParts(end, zone);
  const date = (p: ZonedDateParts) => `${p.day} ${ENGLISH_MONTHS[p.month - 1]}`;
  const time = (p: ZonedDateParts) => `${pad2(p.hour)}:${pad2(p.minute)}`;
  const sameDay = a.year === b.year && a.month === b.month && a.day === b.day;
  const until = sameDay ? time(b) : `${date(b)} ${time(b)}`;
  return `${shortWeekdayName(a.weekday)} ${date(a)} · ${time(a)} – ${until}`;
}
