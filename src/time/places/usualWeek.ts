// The week as a member usually works it, at home or at an office.
import { MAX_WORK_PATTERN_ENTRIES } from '../../vocabulary/limits';
import { WEEK_DISPLAY_ORDER } from '../hours/schedules';
import {
  sameWorkLocation,
  WORK_LOCATION_PARTS,
  type WorkDay,
  type WorkLocation,
  type WorkPatternEntry,
  workDayMarksOf,
  workPatternDay,
} from './workDays';

export type UsualWeek = readonly WorkPatternEntry[];

const isWeekday = (value: unknown): boolean =>
  Number.isInteger(value) && Number(value) >= 0 && Number(value) <= 6;
const isUsualPlace = (location: Partial<WorkLocation> | null | undefined): boolean =>
  location?.kind === 'home' || location?.kind === 'office';

const isKnownWorkPatternEntry = (entry: WorkPatternEntry): boolean =>
  isWeekday(entry.weekday) && WORK_LOCATION_PARTS.includes(entry.part) && isUsualPlace(entry.location);

const bare = (location: WorkLocation): WorkLocation => {
  if (location.kind !== 'office') return { kind: 'home' };
  const { officeId } = location;
  return typeof officeId === 'string' && officeId ? { kind: 'office', officeId } : { kind: 'office' };
};

/** Writes equal weeks in the same way: Monday first, a whole day rather than two equal halves. */
export function normalizeWorkPattern(entries: UsualWeek): WorkPatternEntry[] {
  const known = entries
    .filter(isKnownWorkPatternEntry)
    .map((entry) => ({ ...entry, location: bare(entry.location) }));
  return WEEK_DISPLAY_ORDER.flatMap((weekday) =>
    workDayMarksOf('', workPatternDay(known, weekday)).map(({ part, location }) => ({
      weekday,
      part,
      location,
    })),
  );
}

export function sameWorkPattern(a: UsualWeek, b: UsualWeek): boolean {
  const [one, other] = [normalizeWorkPattern(a), normalizeWorkPattern(b)];
  return (
    one.length === other.length &&
    one.every((entry, i) => {
      const twin = other[i]!;
      const sameTime = entry.weekday === twin.weekday && entry.part === twin.part;
      return sameTime && sameWorkLocation(entry.location, twin.location);
    })
  );
}

export function workPatternRefusal(entries: UsualWeek): string | null {
  if (entries.length > MAX_WORK_PATTERN_ENTRIES)
    return `A usual week has at most ${MAX_WORK_PATTERN_ENTRIES} marks.`;
  for (const { weekday, location } of entries) {
    if (!isWeekday(weekday)) return 'Pick a weekday.';
    if (!isUsualPlace(location)) return 'A usual week can only say home or an office.';
  }
  return null;
}

/** Which parts of the shown day come from the usual week rather than from the member's own marks. */
export const workPatternParts = (own: WorkDay, shown: WorkDay) => ({
  day: shown.day !== null && !own.day && !own.am && !own.pm,
  am: shown.am !== null && !own.day && !own.am,
  pm: shown.pm !== null && !own.day && !own.pm,
});
