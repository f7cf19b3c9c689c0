// What the hours editor shows of the days and of the change being made: whether it balances, keeps the rules, and
// applies at once or needs an approval.
import type { Roster } from '../../gateway/community/rosters';
import { hasPerm, type MyPerms, PERM } from '../../vocabulary/community/permissions';
import { type CalendarDay, shiftDay, weekdayOfDay } from '../../vocabulary/dates/calendar';
import { rangeContaining } from '../../vocabulary/dates/deviationRanges';
import { calendarDayLabel } from '../../vocabulary/dates/timeLabels';
import { approvedLeaveOf } from '../leave/approvedLeave';
import type {
  DayChange,
  DayEdit,
  HolidayCalendars,
  HoursRequest,
  LeaveRequest,
  MemberDeviationRange,
  MemberSchedule,
  WorkingRulesAnswer,
} from '../records';
import { overlongDay, restViolations } from './dailyRest';
import { blockEnd, extendDayBlocks, inOrder, sameDayBlocks } from './dayBlocks';
import { hoursEditWindow, hoursTallyText, makeUpSlots, startDayWhy } from './hoursEditorRules';
import { memberHours } from './memberHours';
import { changeSummary, netMinutesOf, validateDayChanges, validateNeutral } from './scheduleChange';
import { scheduleForDay } from './schedules';
import { dayRules, placementRefusal, planOwnWrite, type RulesOfDay, rulesForContract } from './workingRules';

const FLEX_SEARCH_DAYS = 14;

interface HoursEditorInput {
  readonly userId: string;
  readonly horizonDays: number | undefined;
  /** The device's date when the editor was opened; the editable days and the labels follow it. */
  readonly todayKey: CalendarDay;
  /** Date and minute of the day in the schedule's time zone; the working rules follow these. */
  readonly ownToday: CalendarDay;
  readonly ownMinute: number;
  readonly schedules: readonly MemberSchedule[] | undefined;
  readonly ranges: readonly MemberDeviationRange[] | undefined;
  readonly mine: readonly HoursRequest[] | undefined;
  readonly leave: readonly LeaveRequest[] | undefined;
  readonly calendars: HolidayCalendars | undefined;
  readonly rules: WorkingRulesAnswer | undefined;
  readonly holidaysOn: boolean;
  readonly flexOn: boolean;
  readonly roster: Roster | undefined;
  readonly perms: MyPerms | undefined;
  readonly online: boolean;
  readonly pending: boolean;
  readonly edits: readonly DayEdit[];
  readonly anchor: CalendarDay | null;
  readonly startDay: CalendarDay | undefined;
  /** Whether days are offered on which hours can be made up. */
  readonly shorter: boolean;
}

const isReal = ({ from, to }: DayChange) => !sameDayBlocks(from, to);

export function hoursEditorView(input: HoursEditorInput) {
  const { todayKey, ownToday, ownMinute, schedules, mine, calendars, rules, edits, startDay } = input;
  const { firstDay, lastDay } = hoursEditWindow(todayKey, input.horizonDays);
  const range = rangeContaining(input.ranges, firstDay);
  const days = memberHours(schedules ?? [], range?.deviations ?? [], calendars);
  const { effectiveFor, deviations } = days;
  const hoursReady =
    schedules !== undefined &&
    range !== undefined &&
    range.toDay >= lastDay &&
    (!input.holidaysOn || calendars !== undefined) &&
    (!input.flexOn || rules !== undefined);
  const rulesFor: RulesOfDay = (day) => {
    const schedule = scheduleForDay(schedules ?? [], day);
    const set = schedule && rules && rulesForContract(schedule.workingRulesId, rules);
    return set ? dayRules(set, weekdayOfDay(day), schedule.coreOverrides) : null;
  };
  const isFlex = (day: CalendarDay) => rulesFor(day)?.flex === true;
  const labelFor = (day: CalendarDay) => calendarDayLabel(day, todayKey);
  const canManageOwnSchedule = hasPerm(input.perms?.community, PERM.MANAGE_OWN_SCHEDULE);

  const changes = edits.flatMap(({ dayKey, blocks }): DayChange[] => {
    const from = effectiveFor(dayKey);
    if (!from) return [];
    // The editor keeps blocks in the order in which they were added; the rules need them sorted.
    if (blocks) return [{ dayKey, from, to: inOrder(blocks) }];
    return [{ dayKey, from, to: days.normalFor(dayKey) ?? [], revert: true }];
  });
  const realChanges = changes.filter(isReal);
  const droppedDays = edits.map((edit) => edit.dayKey).filter((day) => !effectiveFor(day));
  const net = netMinutesOf(changes);
  const shapeError = changes.length > 0 ? validateDayChanges(changes) : null;
  const plan = planOwnWrite({
    changes: realChanges,
    rulesFor,
    canManageOwn: canManageOwnSchedule,
    today: ownToday,
    nowMinute: ownMinute,
  });
  const ruleErrors = plan.refusals.map(({ dayKey, reason }) => `${labelFor(dayKey)}: ${reason}`);
  const longDay = overlongDay(realChanges, ownToday);
  const summary = changeSummary(changes);
  const hasRealChange = realChanges.length > 0;
  const isSound =
    hasRealChange &&
    droppedDays.length === 0 &&
    shapeError === null &&
    validateNeutral(changes) === null &&
    ruleErrors.length === 0 &&
    longDay === null;

  const owed = Math.max(0, -net);
  const anchorDay = edits.some((edit) => edit.dayKey === input.anchor) ? input.anchor : null;

  /** Days that can't take hours to be made up: edited, on leave, or over by then. */
  function takenDays(): ReadonlySet<CalendarDay> {
    const longer = extendDayBlocks(effectiveFor(ownToday) ?? [], owed, 'end')?.at(-1);
    const isOver = longer !== undefined && blockEnd(longer) <= ownMinute;
    const edited = edits.map((edit) => edit.dayKey);
    return new Set([...edited, ...approvedLeaveOf(input.leave ?? []).days, ...(isOver ? [ownToday] : [])]);
  }

  function startsOutsideRules(day: CalendarDay): boolean {
    const [blocks, own] = [effectiveFor(day), rulesFor(day)];
    return (
      day >= todayKey && deviations.has(day) && !!own?.flex && !!blocks && !!placementRefusal(blocks, own)
    );
  }

  const nextDays = Array.from({ length: FLEX_SEARCH_DAYS }, (_, i) => shiftDay(todayKey, i));
  const changedAhead = [...deviations.keys()].filter((day) => day >= todayKey);

  return {
    firstDay,
    lastDay,
    todayKey,
    mine,
    hoursReady,
    allLoaded: hoursReady && mine !== undefined,
    hasSchedule: (schedules?.length ?? 0) > 0,
    hasFlexDays: hoursReady && [...nextDays, ...changedAhead].some(isFlex),
    canManageOwnSchedule,
    deviations,
    deviationStamps: new Map(range?.deviations.map((one) => [one.dayKey, one.updatedAt])),
    effectiveFor,
    rulesFor,
    labelFor,
    rosterName: (userId: string): string => input.roster?.get(userId)?.displayName ?? 'Someone',

    edits,
    isDirty: edits.length > 0,
    changes,
    realChanges,
    hasRealChange,
    droppedDays,
    net,
    shapeError,
    /** The change applies at once; otherwise an approver has to decide. */
    direct: plan.direct,
    ruleErrors,
    longDay,
    restWarnings: restViolations(realChanges, effectiveFor),
    sameDayAsk: !plan.direct && realChanges.some((change) => change.dayKey === ownToday),
    pending: input.pending,
    offline: !input.online,
    canSubmit: isSound && !input.pending && input.online,
    summary,
    tally: hoursTallyText({ ...summary, hasRealChange, net }),

    anchorDay,
    owed,
    makeUp: input.shorter
      ? makeUpSlots({
          anchorDay,
          owed,
          today: ownToday,
          lastDay,
          editedDays: takenDays(),
          effectiveFor,
          rulesFor,
        })
      : [],

    startWhy: startDayWhy({ startDay, firstDay, lastDay, hoursReady, effectiveFor }),
    startDayOutsideRules: startDay !== undefined && startsOutsideRules(startDay),
  };
}

export type HoursEditorView = ReturnType<typeof hoursEditorView>;
