// Who is away and when, and how much of a department is away at once. No screen uses `currentAbsenceSpan` and what
// stands below it yet.
import {
  type CalendarDay,
  compareDays,
  type DaySpan,
  daysBetween,
  earlierDay,
  isCalendarDay,
  laterDay,
  shiftDay,
} from '../../vocabulary/dates/calendar';
import { calendarDayLabel, calendarDayShortLabel } from '../../vocabulary/dates/timeLabels';
import { MAX_LEAVE_REQUEST_DAYS } from '../../vocabulary/limits';
import type { TeamAbsence } from '../records';

/** One colleague's absence. */
export interface OutEntry extends TeamAbsence {
  readonly userId: string;
}

/** An absence with an exact start and end. */
interface TimedAbsence {
  readonly startsAt: number;
  readonly endsAt: number;
  readonly lastDay: CalendarDay;
}

interface CoverageInput extends DaySpan {
  readonly subjectId: string;
  readonly departmentOf: (userId: string) => string | undefined;
  readonly members: Iterable<string>;
  readonly out: readonly OutEntry[];
}

interface DepartmentCoverage {
  readonly department: string;
  readonly size: number;
  /** The most members away on one day, the one who asks included. */
  readonly outWithThis: number;
  readonly day: CalendarDay;
}

export const spansMeet = (a: DaySpan, b: DaySpan): boolean => a.toDay >= b.fromDay && a.fromDay <= b.toDay;

/** The day on which most of the member's department is away; null if no colleague is away then. */
export function departmentCoverage(input: CoverageInput): DepartmentCoverage | null {
  const { subjectId, fromDay, toDay, departmentOf } = input;
  const department = departmentOf(subjectId);
  if (!department) return null;
  const colleagues = new Set([...input.members].filter((id) => departmentOf(id) === department));
  colleagues.delete(subjectId);
  const out = input.out.filter((entry) => colleagues.has(entry.userId) && spansMeet(entry, input));
  const latest = shiftDay(fromDay, MAX_LEAVE_REQUEST_DAYS);
  let worst: DepartmentCoverage | null = null;
  for (const day of daysBetween(fromDay, earlierDay(toDay, latest))) {
    const away = new Set(out.filter((e) => e.fromDay <= day && e.toDay >= day).map((e) => e.userId)).size;
    if (away > 0 && away + 1 > (worst?.outWithThis ?? 0))
      worst = { department, size: colleagues.size + 1, outWithThis: away + 1, day };
  }
  return worst;
}

export const teamAbsenceWindow = (day: CalendarDay, days: number, margin = 0): DaySpan => ({
  fromDay: shiftDay(day, -margin),
  toDay: shiftDay(day, days + margin),
});

/** The first stretch of absence that is not over yet; spans that meet end to end are one. */
export function currentAbsenceSpan(spans: readonly DaySpan[], today: CalendarDay): DaySpan | null {
  const sound = spans
    .filter((s) => isCalendarDay(s.fromDay) && isCalendarDay(s.toDay) && s.toDay >= s.fromDay)
    .sort((a, b) => compareDays(a.fromDay, b.fromDay));
  let run: DaySpan | null = null;
  for (const { fromDay, toDay } of sound) {
    if (run && fromDay <= shiftDay(run.toDay, 1)) {
      run = { fromDay: run.fromDay, toDay: laterDay(toDay, run.toDay) };
      continue;
    }
    if (run && run.toDay >= today) return run;
    run = { fromDay, toDay };
  }
  return run && run.toDay >= today ? run : null;
}

export const absenceAt = (absence: TimedAbsence | null | undefined, now: number): boolean =>
  !!absence && absence.startsAt <= now && now < absence.endsAt;

/** The next moment at which the absence begins or ends. */
export function nextAbsenceFlip(absence: TimedAbsence | null | undefined, now: number): number | null {
  if (!absence || now >= absence.endsAt) return null;
  return now < absence.startsAt ? absence.startsAt : absence.endsAt;
}

type LastDay = Pick<TimedAbsence, 'lastDay'>;
const absenceUntilPhrase = ({ lastDay }: LastDay): string => `until ${calendarDayLabel(lastDay)}`;
export const absenceLabel = (absence: LastDay): string => `On leave ${absenceUntilPhrase(absence)}`;
export const absenceShortLabel = ({ lastDay }: LastDay): string => `until ${calendarDayShortLabel(lastDay)}`;
