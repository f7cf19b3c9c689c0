// The usual week as its form edits it: a choice for each weekday, or for each half of it.
import { shiftDay } from '../../vocabulary/dates/calendar';
import { WORK_LOCATION_PAST_DAYS } from '../../vocabulary/limits';
import { WEEK_DISPLAY_ORDER } from '../hours/schedules';
import { normalizeWorkPattern, sameWorkPattern, type UsualWeek, workPatternRefusal } from './usualWeek';
import {
  EMPTY_WORK_DAY,
  expandWorkLocationSpans,
  type WorkDay,
  type WorkLocation,
  workPatternDay,
  workWeekOf,
  workWeeksWithMarks,
} from './workDays';
import { type WorkLimit, workPatternChangeIssues } from './workLimit';
import type { WorkDays } from './workRead';

export const WORK_PATTERN_UNCHANGED = 'Nothing to change — this is already your usual week.';

/** "" for no place, "home", "office" for any office, or "office:" with an office's id. */
export type WorkPatternChoice = string;

export interface WeekdayDraft {
  readonly am: WorkPatternChoice;
  /** Ignored unless the day is split. */
  readonly pm: WorkPatternChoice;
  readonly split: boolean;
}
/** By weekday, 0 is Sunday. */
export type WorkPatternDraft = ReadonlyMap<number, WeekdayDraft>;

/** The weeks in which a member has own marks, against which a new usual week is judged. */
interface OwnMarkedWeeks {
  readonly weeks: readonly (readonly string[])[];
  readonly own: (day: string) => WorkDay;
}
const NO_MARKS: OwnMarkedWeeks = { weeks: [], own: () => EMPTY_WORK_DAY };
const NO_CHOICE: WeekdayDraft = { am: '', pm: '', split: false };
const OF_OFFICE = 'office:';

function workPatternChoiceLocation(choice: WorkPatternChoice): WorkLocation | null {
  if (choice === 'home' || choice === 'office') return { kind: choice };
  const officeId = choice.startsWith(OF_OFFICE) ? choice.slice(OF_OFFICE.length) : '';
  return officeId ? { kind: 'office', officeId } : null;
}

function choiceOf(location: WorkLocation | null): WorkPatternChoice {
  if (location?.kind !== 'office') return location?.kind === 'home' ? 'home' : '';
  return location.officeId ? `${OF_OFFICE}${location.officeId}` : 'office';
}

export const workPatternDraftOf = (week: UsualWeek): WorkPatternDraft =>
  new Map(
    WEEK_DISPLAY_ORDER.map((weekday) => {
      const day = workPatternDay(week, weekday);
      const [am, pm] = [choiceOf(day.day ?? day.am), choiceOf(day.day ?? day.pm)];
      return [weekday, { am, pm, split: am !== pm }];
    }),
  );

export const workPatternOfDraft = (draft: WorkPatternDraft): UsualWeek =>
  normalizeWorkPattern(
    [...draft].flatMap(([weekday, { am, pm, split }]) =>
      (['am', 'pm'] as const).flatMap((part) => {
        const location = workPatternChoiceLocation(part === 'pm' && split ? pm : am);
        return location ? [{ weekday, part, location }] : [];
      }),
    ),
  );

const withDay = (
  draft: WorkPatternDraft,
  weekday: number,
  change: (day: WeekdayDraft) => WeekdayDraft,
): WorkPatternDraft => new Map(draft).set(weekday, change(draft.get(weekday) ?? NO_CHOICE));

export const setWorkPatternDay = (draft: WorkPatternDraft, weekday: number, choice: WorkPatternChoice) =>
  withDay(draft, weekday, () => ({ am: choice, pm: choice, split: false }));

export const setWorkPatternHalf = (
  draft: WorkPatternDraft,
  weekday: number,
  half: 'am' | 'pm',
  choice: WorkPatternChoice,
) => withDay(draft, weekday, (day) => ({ ...day, [half]: choice, split: true }));

/** Joining the halves keeps the morning's place; splitting copies it to the afternoon. */
export const toggleWorkPatternSplit = (draft: WorkPatternDraft, weekday: number) =>
  withDay(draft, weekday, ({ am, split }) => ({ am, pm: am, split: !split }));

/** Weeks that aren't fully loaded are left out. */
export function workPatternOwnMarks(read: WorkDays, userId: string): OwnMarkedWeeks {
  const today = shiftDay(read.window.fromDay, WORK_LOCATION_PAST_DAYS);
  const days = expandWorkLocationSpans(read.byUser.get(userId) ?? []).map((mark) => mark.dayKey);
  const ahead = { fromDay: workWeekOf(today)[0]!, toDay: read.window.toDay };
  return {
    weeks: workWeeksWithMarks(days, ahead).filter((week) => read.covers(week[0]!, week[6]!)),
    own: (day) => read.ownDayOf(userId, day),
  };
}

const issuesOf = (
  week: UsualWeek,
  held: UsualWeek,
  limit: WorkLimit | null | undefined,
  mine: OwnMarkedWeeks,
) => (week.length > 0 ? workPatternChangeIssues(limit, held, week, mine.weeks, mine.own) : []);

export function workPatternBlocked(
  week: UsualWeek,
  held: UsualWeek,
  limit?: WorkLimit | null,
  mine: OwnMarkedWeeks = NO_MARKS,
): string | null {
  const refusal = workPatternRefusal(week);
  if (refusal) return refusal;
  if (sameWorkPattern(week, held)) return WORK_PATTERN_UNCHANGED;
  return limit?.block ? (issuesOf(week, held, limit, mine)[0] ?? null) : null;
}

export const workPatternWarning = (
  week: UsualWeek,
  held: UsualWeek,
  limit?: WorkLimit | null,
  mine: OwnMarkedWeeks = NO_MARKS,
): string | null => (limit?.block ? null : issuesOf(week, held, limit, mine).join(' ') || null);
