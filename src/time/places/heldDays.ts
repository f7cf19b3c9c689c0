// The days that are loaded, as a sorted list of ranges with gaps between them.
import { compareDays, type DaySpan, laterDay, shiftDay } from '../../vocabulary/dates/calendar';
import { clampDays } from './workDays';

export function mergeDayRanges(ranges: readonly DaySpan[]): DaySpan[] {
  const merged: DaySpan[] = [];
  for (const range of [...ranges].sort((a, b) => compareDays(a.fromDay, b.fromDay))) {
    const last = merged.at(-1);
    if (last && range.fromDay <= shiftDay(last.toDay, 1))
      merged[merged.length - 1] = { fromDay: last.fromDay, toDay: laterDay(last.toDay, range.toDay) };
    else merged.push(range);
  }
  return merged;
}

/** The first run of wanted days that isn't loaded; null if all are. Days outside `clamp` are ignored. */
export function firstUncoveredDays(
  held: readonly DaySpan[],
  wanted: DaySpan,
  clamp: DaySpan = wanted,
): DaySpan | null {
  const asked = clampDays(wanted, clamp);
  if (!asked) return null;
  let { fromDay } = asked;
  for (const range of held) {
    if (range.toDay < fromDay) continue;
    if (range.fromDay > fromDay) return clampDays({ fromDay, toDay: shiftDay(range.fromDay, -1) }, asked);
    fromDay = shiftDay(range.toDay, 1);
    if (fromDay > asked.toDay) return null;
  }
  return { fromDay, toDay: asked.toDay };
}
