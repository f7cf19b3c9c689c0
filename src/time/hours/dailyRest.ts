// What a person's own change may not do to a day, and what it should not do to the night after it.
import { type CalendarDay, isCalendarDay, shiftDay } from '../../vocabulary/dates/calendar';
import { MAX_SELF_DAY_MINUTES, MIN_DAILY_REST_MINUTES } from '../../vocabulary/limits';
import type { DayChange } from '../records';
import { blockEnd, type DayBlocks, dayBlockMinutes, MINUTES_PER_DAY } from './dayBlocks';
import type { HoursOfDay } from './schedules';

/** Two days in a row between which a change leaves too little rest. */
export interface RestViolation {
  readonly fromDay: CalendarDay;
  readonly toDay: CalendarDay;
  readonly restMinutes: number;
}

/** The first day that becomes longer than a person may make it. Going back to the normal week is free. */
export function overlongDay(changes: readonly DayChange[], firstDay: CalendarDay = ''): CalendarDay | null {
  const overlong = changes.find(({ dayKey, from, to, revert }) => {
    const minutes = dayBlockMinutes(to);
    return !revert && dayKey >= firstDay && minutes > MAX_SELF_DAY_MINUTES && minutes > dayBlockMinutes(from);
  });
  return overlong?.dayKey ?? null;
}

function restBetween(first: DayBlocks | null, second: DayBlocks | null): number | null {
  const [last, next] = [first?.at(-1), second?.[0]];
  if (!last || !next) return null;
  const rest = MINUTES_PER_DAY - blockEnd(last) + next.startMinute;
  // A night shift stands as one block on each of two days: work running on, not a rest.
  return rest === 0 ? null : rest;
}

/** The pairs of days whose rest the changes make too short, or shorter than it was. */
export function restViolations(changes: readonly DayChange[], effectiveFor: HoursOfDay): RestViolation[] {
  const changed = new Map(changes.map((change) => [change.dayKey, change]));
  const before = (day: CalendarDay) => changed.get(day)?.from ?? effectiveFor(day);
  const after = (day: CalendarDay) => changed.get(day)?.to ?? effectiveFor(day);
  const days = [...changed.keys()].filter(isCalendarDay);
  const firstDays = new Set(days.flatMap((day) => [shiftDay(day, -1), day]));
  return [...firstDays].sort().flatMap((fromDay) => {
    const toDay = shiftDay(fromDay, 1);
    const restMinutes = restBetween(after(fromDay), after(toDay));
    if (restMinutes === null || restMinutes >= MIN_DAILY_REST_MINUTES) return [];
    const restBefore = restBetween(before(fromDay), before(toDay));
    return restBefore === null || restBefore > restMinutes ? [{ fromDay, toDay, restMinutes }] : [];
  });
}
