// Named time zones: what their clocks show, and when they show it.
import {
  compareText,
  deviceZone,
  supportedZones,
  type ZoneClock,
  type ZoneConverter,
  zoneParts,
} from '../../platform/locale';
import {
  type CalendarDay,
  type CompactDayKey,
  calendarDayOf,
  DAY_MS,
  type DateTimeValue,
  DEFAULT_FIRST_WEEKDAY,
  dayNumber,
  dayNumberFromKey,
  HOUR_MS,
  MINUTE_MS,
  maskHasWeekday,
  pad2,
  readDateTimeFields,
  type WeekdayMask,
  weekdayOfDayNumber,
  weekStartDayNumber,
} from './calendar';

export interface ZonedDateParts extends Readonly<ZoneClock> {
  /** 0 is Sunday. */
  readonly weekday: number;
}

/** A start time that repeats weekly. */
export interface WeeklyRule {
  readonly daysMask?: WeekdayMask;
  /** Minute of the day on the zone's wall clock. */
  readonly startMinute: number;
  readonly zone: string;
  /** Decides only which weeks count when the rule skips some; occurrences may lie before this day. */
  readonly firstDayKey: CompactDayKey;
  readonly intervalWeeks?: number;
  readonly firstWeekday?: number;
}

const MAX_CONVERTERS = 600;
const MAX_WALKED_DAYS = 800;

// Making a converter is slow, so each zone has one, under its canonical name. Other names of a zone
// only point to it.
const converters = new Map<string, ZoneConverter>();
const aliases = new Map<string, ZoneConverter>();

export function partsFormatter(zone: string): ZoneConverter {
  const known = converters.get(zone) ?? aliases.get(zone);
  if (known) return known;
  const made = zoneParts(zone);
  let shared = converters.get(made.canonicalName);
  if (!shared) {
    if (converters.size >= MAX_CONVERTERS) {
      converters.clear();
      aliases.clear();
    }
    shared = made;
    converters.set(made.canonicalName, made);
  }
  if (zone !== made.canonicalName) {
    if (aliases.size >= MAX_CONVERTERS) aliases.clear();
    aliases.set(zone, shared);
  }
  return shared;
}

export function timeZoneCacheSize(): number {
  return converters.size;
}

export function zonedDateParts(ts: number, zone: string): ZonedDateParts {
  const clock = partsFormatter(zone).split(ts);
  return { ...clock, weekday: weekdayOfDayNumber(dayNumber(clock.year, clock.month, clock.day)) };
}

export function dayKeyInZone(ts: number, zone: string): CompactDayKey {
  return calendarDayInZone(ts, zone).replaceAll('-', '');
}

export function calendarDayInZone(ts: number, zone: string): CalendarDay {
  const { year, month, day } = partsFormatter(zone).split(ts);
  return calendarDayOf(year, month, day);
}

/**
 * The moment at which the zone's clock shows that minute of that day. Where an hour comes twice it is
 * the first one; where the clock skips the minute it is the end of the gap.
 */
export function zonedWallClockToTs(
  year: number,
  month: number,
  day: number,
  minuteOfDay: number,
  zone: string,
): number {
  return wallClockToTs(dayNumber(year, month, day) * DAY_MS + minuteOfDay * MINUTE_MS, zone);
}

/** `wall` is the wanted wall clock, written as the moment at which UTC shows it. */
function wallClockToTs(wall: number, zone: string): number {
  const converter = partsFormatter(zone);
  const wallAt = (ts: number) => {
    const c = converter.split(ts);
    return dayNumber(c.year, c.month, c.day) * DAY_MS + ((c.hour * 60 + c.minute) * 60 + c.second) * 1000;
  };
  const offset = (ts: number) => wallAt(ts) - ts;

  const t1 = wall - offset(wall);
  const t2 = wall - offset(t1);
  if (wallAt(t2) === wall) return wallAt(t2 - HOUR_MS) === wall ? t2 - HOUR_MS : t2;

  let before = Math.min(t1, t2);
  let after = Math.max(t1, t2);
  const offsetBefore = offset(before);
  while (after - before > MINUTE_MS) {
    const middle = before + Math.floor((after - before) / 2 / MINUTE_MS) * MINUTE_MS;
    // The gap isn't a whole number of minutes long, and the search is down to less than two minutes.
    if (middle === before) break;
    if (offset(middle) === offsetBefore) before = middle;
    else after = middle;
  }
  return after;
}

export function toZonedDateTimeValue(ts: number, zone: string): DateTimeValue {
  const c = partsFormatter(zone).split(ts);
  return `${calendarDayOf(c.year, c.month, c.day)}T${pad2(c.hour)}:${pad2(c.minute)}`;
}

/** Undefined for a time that the zone's clock never shows. Seconds are ignored. */
export function parseZonedDateTimeValue(text: string, zone: string): number | undefined {
  const f = readDateTimeFields(text);
  if (!f) return undefined;
  const ts = zonedWallClockToTs(f.year, f.month, f.day, f.hour * 60 + f.minute, zone);
  return toZonedDateTimeValue(ts, zone) === f.value ? ts : undefined;
}

/** The start times from `from` to `to`, both included, in order. */
export function weeklyOccurrences(rule: WeeklyRule, from: number, to: number, max = 512): number[] {
  const { daysMask, zone, startMinute, firstWeekday = DEFAULT_FIRST_WEEKDAY } = rule;
  const found: number[] = [];
  if (!daysMask || !(from <= to)) return found;
  const interval = Math.max(1, rule.intervalWeeks ?? 1);
  const anchor = weekStartDayNumber(dayNumberFromKey(rule.firstDayKey), firstWeekday);
  const start = partsFormatter(zone).split(from);
  const firstDay = dayNumber(start.year, start.month, start.day) - 1;

  for (let day = firstDay; day < firstDay + MAX_WALKED_DAYS && found.length < max; day++) {
    if (day > firstDay && day * DAY_MS > to + 2 * DAY_MS) break;
    if (!maskHasWeekday(daysMask, weekdayOfDayNumber(day))) continue;
    const weeks = (weekStartDayNumber(day, firstWeekday) - anchor) / 7;
    if (interval > 1 && weeks % interval !== 0) continue;
    const ts = wallClockToTs(day * DAY_MS + startMinute * MINUTE_MS, zone);
    if (ts > to) break;
    if (ts >= from) found.push(ts);
  }
  return found;
}

export function canonicalTimeZone(name: string | null | undefined): string | undefined {
  if (!name) return undefined;
  try {
    return partsFormatter(name).canonicalName;
  } catch {
    return undefined;
  }
}

export function isValidTimeZone(name: string): boolean {
  return canonicalTimeZone(name) !== undefined;
}

export function deviceTimeZone(): string {
  const name = deviceZone();
  return canonicalTimeZone(name) ?? (name || 'UTC');
}

/** Zone names that JavaScript engines accept but list only under a former name. */
const RENAMED = [
  'Africa/Asmara',
  'America/Nuuk',
  'Asia/Ho_Chi_Minh',
  'Asia/Kathmandu',
  'Asia/Kolkata',
  'Asia/Yangon',
  'Atlantic/Faroe',
  'Europe/Kyiv',
  'Pacific/Chuuk',
  'Pacific/Kanton',
  'Pacific/Pohnpei',
];

/** All known zones, renamed ones under both names, and `current` even when the engine doesn't list it. */
export function listTimeZones(current?: string): string[] {
  const listed = supportedZones();
  const renamed = listed.length > 0 ? RENAMED.filter(isValidTimeZone) : [];
  return [...new Set([...listed, ...renamed, ...(current ? [current] : [])])].sort(compareText);
}
