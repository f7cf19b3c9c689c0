// The hours in force on a day: the member's schedule, and the days that differ from it.
import {
  type CalendarDay,
  compareDays,
  dayKey,
  isCalendarDay,
  weekdayOfDay,
} from '../../vocabulary/dates/calendar';
import { calendarDayInZone, isValidTimeZone, zonedDateParts } from '../../vocabulary/dates/zones';
import type { MemberSchedule, ScheduleDeviation, WeekBlocks } from '../records';
import { type DayBlocks, weekBlockMinutes } from './dayBlocks';
import { formatMinutes } from './durations';

export type Deviations = ReadonlyMap<CalendarDay, DayBlocks>;
/** The hours in force on a day; null without a schedule. */
export type HoursOfDay = (day: CalendarDay) => DayBlocks | null;

/** Weekdays as screens show them, Monday first. */
export const WEEK_DISPLAY_ORDER: readonly number[] = [1, 2, 3, 4, 5, 6, 0];

export const deviationsByDay = (deviations: readonly ScheduleDeviation[]): Deviations =>
  new Map(deviations.map((deviation) => [deviation.dayKey, deviation.blocks]));

/** The version of the schedule that is in force on a day. */
export function scheduleForDay<T extends Pick<MemberSchedule, 'effectiveFrom'>>(
  schedules: readonly T[],
  day: CalendarDay,
): T | null {
  if (!isCalendarDay(day)) return null;
  let found: T | null = null;
  for (const version of schedules) {
    const begun = isCalendarDay(version.effectiveFrom) && version.effectiveFrom <= day;
    if (begun && (!found || version.effectiveFrom > found.effectiveFrom)) found = version;
  }
  return found;
}

interface EffectiveDay {
  readonly dayKey: CalendarDay;
  readonly schedules: readonly Pick<MemberSchedule, 'effectiveFrom' | 'blocks'>[];
  readonly deviations?: Deviations | undefined;
}

export function effectiveDayBlocks({ dayKey, schedules, deviations }: EffectiveDay): DayBlocks | null {
  if (!isCalendarDay(dayKey)) return null;
  const deviation = deviations?.get(dayKey);
  return deviation ?? scheduleForDay(schedules, dayKey)?.blocks[weekdayOfDay(dayKey)] ?? null;
}

/** The time zone of the schedule, by which the member's days begin; undefined means the device's. */
export function scheduleZone(
  schedules: readonly Pick<MemberSchedule, 'effectiveFrom' | 'zone'>[],
  now: number,
): string | undefined {
  const [earliest] = [...schedules].sort((a, b) => compareDays(a.effectiveFrom, b.effectiveFrom));
  const zone = (scheduleForDay(schedules, calendarDayInZone(now, 'UTC')) ?? earliest)?.zone;
  return zone !== undefined && isValidTimeZone(zone) ? zone : undefined;
}

/** The current date and minute of the day in a time zone; undefined means the device's. */
export function workClock(zone: string | undefined, now: number): { today: CalendarDay; nowMinute: number } {
  if (zone === undefined) {
    const date = new Date(now);
    return { today: dayKey(now), nowMinute: date.getHours() * 60 + date.getMinutes() };
  }
  const { hour, minute } = zonedDateParts(now, zone);
  return { today: calendarDayInZone(now, zone), nowMinute: hour * 60 + minute };
}

const weekMinutesRemaining = (week: WeekBlocks, contractedMinutes: number): number =>
  contractedMinutes - weekBlockMinutes(week);

export function validateWeekSum(week: WeekBlocks, contractedMinutes: number): string | null {
  const left = weekMinutesRemaining(week, contractedMinutes);
  if (left === 0) return null;
  return left > 0
    ? `${formatMinutes(left)} of the contracted week is still unplaced.`
    : `The week is ${formatMinutes(left)} over the contracted hours.`;
}
