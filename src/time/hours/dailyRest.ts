// Limits on a member's own change of hours: a day may not become too long, and a short night after it brings a warning.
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

/** The first day that the changes make too long. Going back to the normal week is always allowed. */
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
  // No gap at all is a night shift, stored as one block on each of two days.
  return rest === 0 ? null : rest;
}

/** The nights that the changes make shorter than the required rest, or shorten further. */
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
