// On which days leave is possible, what it costs, and which hours of a day it takes.
import {
  type CalendarDay,
  dayNumberFromCalendarDay,
  daysBetween,
  shiftDay,
} from '../../vocabulary/dates/calendar';
import { plural } from '../../vocabulary/plural';
import {
  blockEnd,
  type DayBlocks,
  dayBlockMinutes,
  dayMidpointMinute,
  intersectDayBlocks,
  MINUTES_PER_DAY,
  mergeDayBlocks,
  subtractDayBlocks,
} from '../hours/dayBlocks';
import { formatBlockRange } from '../hours/durations';
import type { HoursOfDay } from '../hours/schedules';
import type { LeaveRequest, LeaveSpan, PricedDay } from '../records';

const LEAVE_YEAR_MIN = 2000;
const LEAVE_YEAR_MAX = 2200;

/** The cost of leave, or the first day that can't be priced because no schedule was in force. */
export type PricedLeave =
  | { readonly days: readonly PricedDay[]; readonly minutes: number; readonly unpriceable?: undefined }
  | { readonly unpriceable: CalendarDay };

export interface LeaveWindow {
  readonly earliestDay: CalendarDay;
  readonly latestDay: CalendarDay;
}

export const isLeaveYear = (value: unknown): value is string =>
  typeof value === 'string' &&
  /^\d{4}$/.test(value) &&
  Number(value) >= LEAVE_YEAR_MIN &&
  Number(value) <= LEAVE_YEAR_MAX;

export const leaveYearOfDay = (day: CalendarDay): string => day.slice(0, 4);

/**
 * Leave can be entered back to 1 January; during January, back to 1 December, so that the last month of the old year
 * can still be corrected.
 */
export function leaveEarliestDay(today: CalendarDay): CalendarDay {
  const year = leaveYearOfDay(today);
  if (today.slice(5, 7) !== '01') return `${year}-01-01`;
  return `${String(Number(year) - 1).padStart(4, '0')}-12-01`;
}

export const leaveWindow = (today: CalendarDay, horizonDays: number): LeaveWindow => ({
  earliestDay: leaveEarliestDay(today),
  latestDay: shiftDay(today, horizonDays),
});

export function leaveWindowRefusal(
  fromDay: CalendarDay,
  toDay: CalendarDay,
  { earliestDay, latestDay }: LeaveWindow,
): string | null {
  if (fromDay < earliestDay) return `Leave cannot be requested further back than ${earliestDay}.`;
  return toDay > latestDay ? `Leave cannot be requested beyond ${latestDay}.` : null;
}

/** Whether the hours are valid and belong to a single day. */
export const isLeaveSpan = (
  { startMinute, endMinute }: LeaveSpan,
  fromDay: CalendarDay,
  toDay: CalendarDay,
): boolean =>
  fromDay === toDay &&
  Number.isInteger(startMinute) &&
  Number.isInteger(endMinute) &&
  startMinute >= 0 &&
  endMinute <= MINUTES_PER_DAY &&
  startMinute < endMinute;

export const leaveSpanBlocks = ({ startMinute, endMinute }: LeaveSpan): DayBlocks => [
  { startMinute, minutes: endMinute - startMinute },
];

export const formatLeaveSpan = (span: LeaveSpan): string =>
  leaveSpanBlocks(span).map(formatBlockRange).join('');

/** The working hours of a day in two equal halves; null if they can't be divided. */
export function leaveSpanPresets(blocks: DayBlocks): { morning: LeaveSpan; afternoon: LeaveSpan } | null {
  const merged = mergeDayBlocks(blocks);
  const middle = dayMidpointMinute(merged);
  const [first, last] = [merged[0], merged.at(-1)];
  if (middle === null || !first || !last) return null;
  const [startMinute, endMinute] = [first.startMinute, blockEnd(last)];
  return startMinute < middle && middle < endMinute
    ? { morning: { startMinute, endMinute: middle }, afternoon: { startMinute: middle, endMinute } }
    : null;
}

/** Null if `toDay` is before `fromDay`, or for more than `most` days. */
export function leaveSpanDays(fromDay: CalendarDay, toDay: CalendarDay, most: number): CalendarDay[] | null {
  const count = dayNumberFromCalendarDay(toDay) - dayNumberFromCalendarDay(fromDay) + 1;
  return count >= 1 && count <= most ? daysBetween(fromDay, toDay) : null;
}

/** `blocksOf`: the hours worked on a day, after changes and holidays. */
export function priceLeave(
  dayKeys: readonly CalendarDay[],
  blocksOf: HoursOfDay,
  span?: LeaveSpan,
): PricedLeave {
  const taken = span && leaveSpanBlocks(span);
  const days: PricedDay[] = [];
  for (const dayKey of dayKeys) {
    const blocks = blocksOf(dayKey);
    if (!blocks) return { unpriceable: dayKey };
    const minutes = dayBlockMinutes(taken ? intersectDayBlocks(blocks, taken) : blocks);
    days.push({ dayKey, blocks, minutes, ...(taken ? { taken } : {}) });
  }
  return { days, minutes: days.reduce((sum, day) => sum + day.minutes, 0) };
}

export const costlyDays = (days: readonly PricedDay[]): PricedDay[] => days.filter((day) => day.minutes > 0);

/** The worked hours that the leave takes. */
export function leaveTakenBlocks({ minutes, blocks, taken }: PricedDay): DayBlocks {
  if (minutes <= 0) return [];
  return taken ? intersectDayBlocks(blocks, taken) : blocks;
}

/** The hours that no other leave may overlap: all 24 for leave of a whole day. */
export function leaveHeldBlocks({ minutes, taken }: PricedDay): DayBlocks {
  if (minutes <= 0) return [];
  return taken ?? [{ startMinute: 0, minutes: MINUTES_PER_DAY }];
}

/** The hours still worked on a day of which the leave takes a part. */
export const leaveKeptBlocks = ({ blocks, taken }: PricedDay): DayBlocks =>
  taken ? subtractDayBlocks(blocks, taken) : [];

/** Whether new leave, for `span` or the whole day, would overlap the hours held by approved leave. */
export function leaveCollides(held: DayBlocks, span?: LeaveSpan): boolean {
  return span ? intersectDayBlocks(held, leaveSpanBlocks(span)).length > 0 : held.length > 0;
}

export function leaveRequestSize({ span, days }: Pick<LeaveRequest, 'span' | 'days'>): string {
  const costly = costlyDays(days);
  return span && costly.some((day) => leaveKeptBlocks(day).length > 0)
    ? 'part of a day'
    : plural(costly.length, 'day');
}
