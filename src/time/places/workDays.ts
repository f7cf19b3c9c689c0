// Where members work on each day or half day: how marks combine to a day, and how days are packed into spans.
import {
  type CalendarDay,
  calendarDayFromDayNumber,
  compareDays,
  type DaySpan,
  dayNumberFromCalendarDay,
  daysBetween,
  earlierDay,
  laterDay,
  shiftDay,
  weekdayOfDay,
  weekStartDayNumber,
} from '../../vocabulary/dates/calendar';
import { WORK_LOCATION_PAST_DAYS } from '../../vocabulary/limits';

export type WorkLocation =
  | { readonly kind: 'home' }
  /** Any office if `officeId` is absent. */
  | { readonly kind: 'office'; readonly officeId?: string }
  | { readonly kind: 'away'; readonly place: string; readonly zone?: string };

/** In the order in which they are shown. */
export const WORK_LOCATION_PARTS = ['day', 'am', 'pm'] as const;
export type WorkLocationPart = (typeof WORK_LOCATION_PARTS)[number];

/** Either the whole day is set or its halves are. */
export type WorkDay = { readonly [Part in WorkLocationPart]: WorkLocation | null };
export const EMPTY_WORK_DAY: WorkDay = { day: null, am: null, pm: null };

export interface WorkLocationMark {
  readonly dayKey: CalendarDay;
  readonly part: WorkLocationPart;
  readonly location: WorkLocation;
}

/** The same mark on days in a row. */
export interface WorkLocationSpan extends DaySpan {
  readonly part: WorkLocationPart;
  readonly location: WorkLocation;
}

export interface WorkOffice {
  readonly id: string;
  readonly name: string;
  readonly zone: string;
}

/** One mark of a usual week, at home or at an office. */
export interface WorkPatternEntry {
  /** 0 is Sunday. */
  readonly weekday: number;
  readonly part: WorkLocationPart;
  readonly location: WorkLocation;
}

type MaybeLocation = WorkLocation | null;

export function sameWorkLocation(a: MaybeLocation, b: MaybeLocation): boolean {
  if (a === b) return true;
  if (a?.kind === 'office' && b?.kind === 'office') return a.officeId === b.officeId;
  if (a?.kind === 'away' && b?.kind === 'away') return a.place === b.place && a.zone === b.zone;
  return a?.kind === 'home' && b?.kind === 'home';
}

export const sameWorkDay = (a: WorkDay, b: WorkDay): boolean =>
  WORK_LOCATION_PARTS.every((part) => sameWorkLocation(a[part], b[part]));

/** The day after one part of it is set, or cleared by null. Halves that say the same become a whole day. */
export function applyWorkLocationToDay(
  day: WorkDay,
  part: WorkLocationPart,
  location: MaybeLocation,
): WorkDay {
  if (part === 'day') return { day: location, am: null, pm: null };
  if (part !== 'am' && part !== 'pm') return day;
  const am = part === 'am' ? location : (day.day ?? day.am);
  const pm = part === 'pm' ? location : (day.day ?? day.pm);
  return am && sameWorkLocation(am, pm) ? { day: am, am: null, pm: null } : { day: null, am, pm };
}

/** Lays the marks of `top` over those of `base`. */
export function overlayWorkDay(base: WorkDay, top: WorkDay): WorkDay {
  if (top.day) return top;
  const withMorning = top.am ? applyWorkLocationToDay(base, 'am', top.am) : base;
  return top.pm ? applyWorkLocationToDay(withMorning, 'pm', top.pm) : withMorning;
}

type Marked = Pick<WorkLocationMark, 'part' | 'location'>;
const composed = (marks: readonly Marked[]): WorkDay =>
  marks.reduce((day, { part, location }) => applyWorkLocationToDay(day, part, location), EMPTY_WORK_DAY);

export const workPatternDay = (week: readonly WorkPatternEntry[], weekday: number): WorkDay =>
  composed(week.filter((entry) => entry.weekday === weekday));

/** The day as shown: own marks over the usual week. */
export function workLocationOn(
  spans: readonly WorkLocationSpan[],
  day: CalendarDay,
  usual: readonly WorkPatternEntry[] = [],
): WorkDay {
  const own = composed(spans.filter((span) => span.fromDay <= day && span.toDay >= day));
  return usual.length > 0 ? overlayWorkDay(workPatternDay(usual, weekdayOfDay(day)), own) : own;
}

export const workLocationNow = (day: WorkDay, hour: number): MaybeLocation =>
  day.day ?? (hour < 12 ? day.am : day.pm);

/** The days that can be shown and marked. */
export const workLocationWindow = (today: CalendarDay, horizonDays: number, slack = 0): DaySpan => ({
  fromDay: shiftDay(today, -WORK_LOCATION_PAST_DAYS - slack),
  toDay: shiftDay(today, horizonDays + slack),
});

/** What two spans of days share; null when that is nothing. */
export function clampDays<T extends DaySpan>(span: T, range: DaySpan): T | null {
  const fromDay = laterDay(span.fromDay, range.fromDay);
  const toDay = earlierDay(span.toDay, range.toDay);
  if (fromDay > toDay) return null;
  return fromDay === span.fromDay && toDay === span.toDay ? span : { ...span, fromDay, toDay };
}

const partOrder = (a: Marked, b: Marked) =>
  WORK_LOCATION_PARTS.indexOf(a.part) - WORK_LOCATION_PARTS.indexOf(b.part);

/** Joins adjacent spans with the same part of the day and the same place. */
function pack(spans: readonly WorkLocationSpan[]): WorkLocationSpan[] {
  const packed: WorkLocationSpan[] = [];
  const ordered = [...spans].sort((a, b) => partOrder(a, b) || compareDays(a.fromDay, b.fromDay));
  for (const span of ordered) {
    const last = packed.at(-1);
    const goesOn =
      last?.part === span.part &&
      shiftDay(last.toDay, 1) === span.fromDay &&
      sameWorkLocation(last.location, span.location);
    if (last && goesOn) packed[packed.length - 1] = { ...last, toDay: span.toDay };
    else packed.push(span);
  }
  return packed.sort((a, b) => compareDays(a.fromDay, b.fromDay) || partOrder(a, b));
}

export const workLocationSpans = (marks: readonly WorkLocationMark[]): WorkLocationSpan[] =>
  pack(marks.map(({ dayKey, part, location }) => ({ fromDay: dayKey, toDay: dayKey, part, location })));

export function expandWorkLocationSpans(
  spans: readonly WorkLocationSpan[],
  range?: DaySpan,
): WorkLocationMark[] {
  return spans.flatMap((span) => {
    const within = range ? clampDays(span, range) : span;
    const days = within ? daysBetween(within.fromDay, within.toDay) : [];
    return days.map((dayKey) => ({ dayKey, part: span.part, location: span.location }));
  });
}

const FIRST_DAY = '0000-01-01';
const LAST_DAY = '9999-12-31';

/** Replaces everything within the days of the range by the new spans. */
export function replaceWorkLocationRange(
  spans: readonly WorkLocationSpan[],
  fromDay: CalendarDay,
  toDay: CalendarDay,
  fresh: readonly WorkLocationSpan[],
): WorkLocationSpan[] {
  const before = { fromDay: FIRST_DAY, toDay: shiftDay(fromDay, -1) };
  const after = { fromDay: shiftDay(toDay, 1), toDay: LAST_DAY };
  const kept = spans.flatMap((span) => [clampDays(span, before), clampDays(span, after)]);
  const added = fresh.map((span) => clampDays(span, { fromDay, toDay }));
  return pack([...kept, ...added].filter((span) => span !== null));
}

/** Marks at a deleted office become "any office"; two halves that are then equal become a whole day. */
export function withoutDeadOffices(
  marks: readonly WorkLocationMark[],
  liveIds: ReadonlySet<string>,
): WorkLocationMark[] {
  const days = new Map<CalendarDay, Marked[]>();
  for (const mark of marks) {
    const location = liveOffice(mark.location, liveIds);
    days.set(mark.dayKey, [...(days.get(mark.dayKey) ?? []), { part: mark.part, location }]);
  }
  return [...days].flatMap(([dayKey, held]) => workDayMarksOf(dayKey, composed(held)));
}

export const liveOffice = (location: WorkLocation, liveIds: ReadonlySet<string>): WorkLocation =>
  namesDeadOffice(location, liveIds) ? { kind: 'office' } : location;

export const namesDeadOffice = (location: WorkLocation, liveIds: ReadonlySet<string>): boolean =>
  location.kind === 'office' && location.officeId !== undefined && !liveIds.has(location.officeId);

/** One mark for each part of the day that is set. */
export const workDayMarksOf = (dayKey: CalendarDay, day: WorkDay): WorkLocationMark[] =>
  WORK_LOCATION_PARTS.flatMap((part) => {
    const location = day[part];
    return location ? [{ dayKey, part, location }] : [];
  });

/** The seven days of the week, Monday first. */
export function workWeekOf(day: CalendarDay): CalendarDay[] {
  const monday = weekStartDayNumber(dayNumberFromCalendarDay(day));
  return Array.from({ length: 7 }, (_, i) => calendarDayFromDayNumber(monday + i));
}

export function workWeeksWithMarks(days: readonly CalendarDay[], range: DaySpan): CalendarDay[][] {
  const within = days.filter((day) => day >= range.fromDay && day <= range.toDay);
  const mondays = new Set(within.map((day) => workWeekOf(day)[0]!));
  return [...mondays].sort(compareDays).map(workWeekOf);
}
