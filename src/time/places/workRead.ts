// Loads where a company's members work on the days that a screen shows, a limited range at a time.
import type { Roster } from '../../gateway/community/rosters';
import type { Clock } from '../../platform/clock';
import { derived } from '../../state/live';
import { createStore } from '../../state/store';
import type { Community } from '../../vocabulary/community/communities';
import {
  type CalendarDay,
  type DaySpan,
  dayKey,
  daysBetween,
  earlierDay,
  shiftDay,
} from '../../vocabulary/dates/calendar';
import { MAX_WORK_LOCATION_RANGE_DAYS, SCHEDULE_HORIZON_DEFAULT_DAYS } from '../../vocabulary/limits';
import { createAskCycle, needsOf } from '../askCycle';
import type { ReadState } from '../leave/teamAbsencesRead';
import { createScreenModel, type ScreenModel } from '../screenModel';
import { createSteadyRoster } from '../steadyRoster';
import type { TimeGateway } from '../timeGateway';
import { firstUncoveredDays } from './heldDays';
import type { UsualWeek } from './usualWeek';
import {
  clampDays,
  EMPTY_WORK_DAY,
  replaceWorkLocationRange,
  type WorkDay,
  type WorkLocationSpan,
  type WorkOffice,
  workDayMarksOf,
  workLocationOn,
  workLocationSpans,
  workLocationWindow,
} from './workDays';
import type { HeldWorkLocations } from './workLocationState';
import { workLocationsEnabled } from './workPlaces';

type ByUser<T> = ReadonlyMap<string, T>;
type Spans = ByUser<readonly WorkLocationSpan[]>;

/** Where people work, as forms and cards read it. */
export interface WorkDays {
  /** The days that can be shown and marked. */
  readonly window: DaySpan;
  /** Members' own marks, without their usual weeks. */
  readonly byUser: Spans;
  /** Whether everything about these days is loaded; days outside the window count as loaded. */
  readonly covers: (fromDay: CalendarDay, toDay: CalendarDay) => boolean;
  /** A member's day as shown: own marks over the usual week. */
  readonly dayOf: (userId: string, day: CalendarDay) => WorkDay;
  readonly ownDayOf: (userId: string, day: CalendarDay) => WorkDay;
  readonly patternOf: (userId: string) => UsualWeek;
}

export interface WorkReadState extends WorkDays {
  readonly enabled: boolean;
  /** Own marks and usual weeks together, over the days on the screen. */
  readonly drawn: Spans;
  readonly offices: readonly WorkOffice[];
  readonly state: ReadState;
  readonly patternsHeld: boolean;
  /** All members of the company; undefined until the roster is loaded. */
  readonly memberIds: readonly string[] | undefined;
}

export interface WorkRead extends ScreenModel<WorkReadState> {
  /** The days to show; null for none. */
  setRange(range: DaySpan | null): void;
  retry(): void;
}

const NO_SPANS: Spans = new Map();
const NO_OFFICES: readonly WorkOffice[] = [];
const NO_WEEK: UsualWeek = [];
const NO_WEEKS: ByUser<UsualWeek> = new Map();

const ofMembers = <T>(held: ByUser<T>, roster: Roster | undefined): ByUser<T> =>
  roster ? new Map([...held].filter(([userId]) => roster.has(userId))) : held;

const workDaysOf = (
  window: DaySpan,
  byUser: Spans,
  weeks: ByUser<UsualWeek>,
  ranges: readonly DaySpan[] | null,
): WorkDays => ({
  window,
  byUser,
  covers: (fromDay, toDay) => !!ranges && !firstUncoveredDays(ranges, { fromDay, toDay }, window),
  dayOf(userId, day) {
    const [own, week] = [byUser.get(userId) ?? [], weeks.get(userId) ?? NO_WEEK];
    return own.length + week.length === 0 ? EMPTY_WORK_DAY : workLocationOn(own, day, week);
  },
  ownDayOf: (userId, day) => workLocationOn(byUser.get(userId) ?? [], day),
  patternOf: (userId) => weeks.get(userId) ?? NO_WEEK,
});

/** Fills in the usual week where a member has no mark. */
function drawnOver(byUser: Spans, weeks: ByUser<UsualWeek>, ranges: readonly DaySpan[]): Spans {
  const drawn = new Map(byUser);
  for (const [userId, week] of weeks) {
    const own = byUser.get(userId) ?? [];
    const spans = ranges.reduce<readonly WorkLocationSpan[]>((next, { fromDay, toDay }) => {
      const marks = daysBetween(fromDay, toDay).flatMap((day) =>
        workDayMarksOf(day, workLocationOn(own, day, week)),
      );
      return replaceWorkLocationRange(next, fromDay, toDay, workLocationSpans(marks));
    }, own);
    if (spans.length > 0) drawn.set(userId, spans);
  }
  return drawn;
}

/**
 * The days after the loaded ones, if a mark of the member's own reaches the end of these: it may go on, and would be
 * changed as if it ended there. Others' marks can't be changed, and are shown without their end.
 */
function daysOfOpenMarks(
  wanted: DaySpan | null,
  marks: HeldWorkLocations | undefined,
  window: DaySpan,
  selfId: string,
): DaySpan | null {
  if (!wanted || !marks || marks.stale) return null;
  const held = marks.ranges.find((range) => range.toDay >= wanted.toDay);
  if (!held) return null;
  const isOpen = marks.byUser.get(selfId)?.some(({ toDay }) => toDay === held.toDay);
  return isOpen ? clampDays({ fromDay: shiftDay(held.toDay, 1), toDay: window.toDay }, window) : null;
}

export function createWorkRead(
  gateway: TimeGateway,
  first: Community,
  selfId: string,
  clock: Clock,
): WorkRead {
  const { id } = first;
  const range = createStore<DaySpan | null>(null);
  const marksCycle = createAskCycle(gateway, id, clock, () => {
    const now = read();
    const next = missingOf(now).gap ?? beyondOf(now.wanted, now.marks, now.window, selfId);
    const fromDay = next?.fromDay ?? '';
    const toDay = next ? earlierDay(next.toDay, shiftDay(fromDay, MAX_WORK_LOCATION_RANGE_DAYS - 1)) : '';
    const ask = () => gateway.workPlaces.requestWorkLocations(id, fromDay, toDay);
    return needsOf([next !== null, `${fromDay} ${toDay}`, ask]);
  });
  const weeksCycle = createAskCycle(gateway, id, clock, () =>
    needsOf([missingOf(read()).needsWeeks, 'weeks', () => gateway.workPlaces.requestWorkPatterns(id)]),
  );
  const steady = createSteadyRoster();
  const marksOf = derived(ofMembers<readonly WorkLocationSpan[]>);
  const weeksOf = derived(ofMembers<UsualWeek>);
  const idsOf = derived((roster: Roster | undefined) => roster && [...roster.keys()]);
  const daysOf = derived(workDaysOf);
  const windowOf = derived((today: CalendarDay, horizonDays: number) =>
    workLocationWindow(today, horizonDays),
  );
  const beyondOf = derived(daysOfOpenMarks);
  const wantedOf = derived((shown: DaySpan | null, window: DaySpan) => shown && clampDays(shown, window));

  function read() {
    const { workPlaces, features } = gateway;
    const community = gateway.communities.all.get(id) ?? first;
    const enabled = workLocationsEnabled(community, features);
    const { scheduleHorizonDays = SCHEDULE_HORIZON_DEFAULT_DAYS } = community;
    const window = windowOf(dayKey(clock.now()), scheduleHorizonDays);
    const usesWeeks = enabled && features.workPatterns === true;
    return {
      enabled,
      window,
      wanted: enabled ? wantedOf(range.get(), window) : null,
      usesWeeks,
      marks: workPlaces.workLocations.get(id),
      weeks: usesWeeks ? workPlaces.workPatterns.get(id) : undefined,
      offices: workPlaces.workOffices.get(id),
      roster: steady(gateway.communities.rosters.get(id)),
      marksFailed: marksCycle.failed.get(),
      weeksFailed: weeksCycle.failed.get(),
    };
  }

  /** What has to be requested; marks from before the connection broke count as missing. */
  function missingOf({ wanted, marks, weeks, usesWeeks }: ReturnType<typeof read>) {
    const gap = wanted && firstUncoveredDays(marks && !marks.stale ? marks.ranges : [], wanted);
    return { gap, needsWeeks: usesWeeks && wanted !== null && (!weeks || weeks.stale) };
  }

  function stateOf(now: ReturnType<typeof read>): ReadState {
    const { gap, needsWeeks } = missingOf(now);
    if (!now.wanted) return 'off';
    if (!gap && !needsWeeks) return 'ready';
    return (gap && now.marksFailed) || (needsWeeks && now.weeksFailed) ? 'failed' : 'loading';
  }

  const model = createScreenModel({
    sources: [gateway, range],
    whileOpen: [marksCycle, weeksCycle],
    read,
    view(now): WorkReadState {
      const { enabled, window, wanted, usesWeeks, marks, weeks, offices, roster } = now;
      const byUser = marksOf(marks?.byUser ?? NO_SPANS, roster);
      const usual = weeksOf(weeks?.byUser ?? NO_WEEKS, roster);
      const isHeld = enabled && marks !== undefined && (!usesWeeks || weeks !== undefined);
      const shown =
        wanted && marks && weeks ? marks.ranges.flatMap((held) => clampDays(held, wanted) ?? []) : [];
      let drawn: Spans | undefined;
      return {
        ...daysOf(window, byUser, usual, isHeld ? marks.ranges : null),
        enabled,
        // Computed on first use: it is slow for a large company.
        get drawn() {
          drawn ??= shown.length > 0 ? drawnOver(byUser, usual, shown) : byUser;
          return drawn;
        },
        offices: (enabled && offices) || NO_OFFICES,
        state: stateOf(now),
        patternsHeld: weeks !== undefined,
        memberIds: idsOf(roster),
      };
    },
  });

  return {
    ...model,
    setRange: range.set,
    retry() {
      marksCycle.retry();
      weeksCycle.retry();
    },
  };
}
