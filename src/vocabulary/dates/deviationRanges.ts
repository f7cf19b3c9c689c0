// The ranges of days for which a member's deviations from the schedule have been fetched.
import { type CalendarDay, compareDays, type DaySpan, dayNumberFromCalendarDay } from './calendar';

interface OfDay {
  readonly dayKey: CalendarDay;
}

interface CorrectionKey extends OfDay {
  readonly correctedAt: number;
  readonly correctedBy: string;
}

export interface DeviationRange<D extends OfDay = OfDay, C extends CorrectionKey = CorrectionKey>
  extends DaySpan {
  readonly deviations: readonly D[];
  readonly corrections: readonly C[];
}

const MAX_DEVIATION_RANGES = 8;

const first = (range: DaySpan) => dayNumberFromCalendarDay(range.fromDay);
const last = (range: DaySpan) => dayNumberFromCalendarDay(range.toDay);
const span = (range: DaySpan) => last(range) - first(range);
/** Overlapping, or meeting end to end. */
const touch = (a: DaySpan, b: DaySpan) => first(b) <= last(a) + 1 && last(b) >= first(a) - 1;
const holds = (range: DaySpan, day: CalendarDay) => range.fromDay <= day && day <= range.toDay;

/** Within the days of the newer range only its own records count: older ones that it lacks were deleted. */
function mergeDeviationRange<D extends OfDay, C extends CorrectionKey>(
  older: DeviationRange<D, C>,
  newer: DeviationRange<D, C>,
): DeviationRange<D, C> {
  const merged = <T extends OfDay>(old: readonly T[], fresh: readonly T[]) =>
    [...old.filter((record) => !holds(newer, record.dayKey)), ...fresh].sort((a, b) =>
      compareDays(a.dayKey, b.dayKey),
    );
  return {
    fromDay: first(older) < first(newer) ? older.fromDay : newer.fromDay,
    toDay: last(older) > last(newer) ? older.toDay : newer.toDay,
    deviations: merged(older.deviations, newer.deviations),
    corrections: merged(older.corrections, newer.corrections),
  };
}

/** Merges a newly fetched range into the kept ones, and puts it last. If there are too many, the shortest go. */
export function mergeDeviationRanges<D extends OfDay, C extends CorrectionKey>(
  ranges: readonly DeviationRange<D, C>[] | null | undefined,
  incoming: DeviationRange<D, C>,
): DeviationRange<D, C>[] {
  // Kept ranges never touch one another, so only those that touch the new one need merging.
  const kept = (ranges ?? []).filter((range) => !touch(range, incoming));
  const grown = (ranges ?? [])
    .filter((range) => touch(range, incoming))
    .reduce((newer, older) => mergeDeviationRange(older, newer), incoming);
  while (kept.length >= MAX_DEVIATION_RANGES) {
    const shortest = Math.min(...kept.map(span));
    kept.splice(
      kept.findIndex((range) => span(range) === shortest),
      1,
    );
  }
  return [...kept, grown];
}

export function rangeContaining<R extends DaySpan>(
  ranges: readonly R[] | null | undefined,
  day: CalendarDay,
): R | undefined {
  return ranges?.find((range) => holds(range, day));
}

const correctionKey = (c: CorrectionKey) => `${c.dayKey}|${c.correctedAt}|${c.correctedBy}`;

/** Adds new corrections, newest first. A member whose list was never loaded still has none. */
export function foldRecentCorrections<C extends CorrectionKey>(
  list: readonly C[] | undefined,
  incoming: readonly C[],
  max: number,
  since: number,
): readonly C[] | undefined {
  if (!list) return undefined;
  const known = new Set(list.map(correctionKey));
  const fresh = incoming.filter((c) => c.correctedAt >= since && !known.has(correctionKey(c)));
  if (fresh.length === 0) return list;
  return [...fresh, ...list].sort((a, b) => b.correctedAt - a.correctedAt).slice(0, max);
}
