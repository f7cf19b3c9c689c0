// A change of hours moves them between days; it never adds any nor takes any away.
import { type CalendarDay, isCalendarDay } from '../../vocabulary/dates/calendar';
import { MAX_BLOCKS_PER_DAY, MAX_CHANGE_DAYS } from '../../vocabulary/limits';
import type { DayChange } from '../records';
import { type DayBlocks, dayBlockMinutes, sameDayBlocks, validateDayBlocks } from './dayBlocks';
import { formatMinutes } from './durations';
import type { HoursOfDay } from './schedules';

const added = ({ from, to }: Pick<DayChange, 'from' | 'to'>) => dayBlockMinutes(to) - dayBlockMinutes(from);

export const netMinutesOf = (changes: readonly DayChange[]): number =>
  changes.reduce((net, change) => net + added(change), 0);

/** `movedMinutes`: the minutes taken off days. */
export const changeSummary = (changes: readonly DayChange[]): { days: number; movedMinutes: number } => ({
  days: changes.length,
  movedMinutes: changes.reduce((moved, change) => moved + Math.max(0, -added(change)), 0),
});

const dayRefusal = (dayKey: CalendarDay, to: DayBlocks): string | null =>
  to.length > MAX_BLOCKS_PER_DAY
    ? `${dayKey}: at most ${MAX_BLOCKS_PER_DAY} time blocks in a day.`
    : validateDayBlocks(to, dayKey);

export function validateDayChanges(changes: readonly DayChange[]): string | null {
  if (changes.length === 0) return 'A schedule change has to touch at least one day.';
  if (changes.length > MAX_CHANGE_DAYS) return `A schedule change can cover at most ${MAX_CHANGE_DAYS} days.`;
  const seen = new Set<CalendarDay>();
  for (const { dayKey, to } of changes) {
    if (!isCalendarDay(dayKey)) return 'That is not a valid date.';
    if (seen.has(dayKey)) return 'That change lists the same day twice.';
    seen.add(dayKey);
    const refusal = dayRefusal(dayKey, to);
    if (refusal) return refusal;
  }
  return null;
}

export function validateNeutral(changes: readonly DayChange[]): string | null {
  const net = netMinutesOf(changes);
  if (net === 0) return null;
  return net > 0
    ? `This adds ${formatMinutes(net)} you have not taken from another day. A schedule change has to move hours, not add them.`
    : `This leaves ${formatMinutes(net)} unplaced. Move those hours to another day — time you do not intend to work at all is leave, not a schedule change.`;
}

export function validateChangeWindow(
  changes: readonly Pick<DayChange, 'dayKey'>[],
  { earliestDay, latestDay }: { readonly earliestDay: CalendarDay; readonly latestDay: CalendarDay },
): string | null {
  const outside = changes.find(({ dayKey }) => dayKey < earliestDay || dayKey > latestDay);
  if (!outside) return null;
  return outside.dayKey < earliestDay
    ? 'You cannot change hours for a day that has already passed.'
    : 'That day is further ahead than this company allows schedule changes to reach.';
}

/** The days whose hours are no longer those that the change was made from. */
export function staleDayKeys(changes: readonly DayChange[], effectiveFor: HoursOfDay): CalendarDay[] {
  const isStale = ({ dayKey, from }: DayChange) => {
    const now = effectiveFor(dayKey);
    return !now || !sameDayBlocks(now, from);
  };
  return changes.filter(isStale).map(({ dayKey }) => dayKey);
}
