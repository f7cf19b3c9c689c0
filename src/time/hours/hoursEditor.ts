// The model of the hours editor. A sent change has landed once the server's records show exactly its days and hours;
// other changes in them don't count.
import type { Clock } from '../../platform/clock';
import { createStore, patch } from '../../state/store';
import type { Community } from '../../vocabulary/community/communities';
import { type CalendarDay, compareDays, dayKey, earlierDay, laterDay } from '../../vocabulary/dates/calendar';
import { rangeContaining } from '../../vocabulary/dates/deviationRanges';
import { MAX_CHANGE_DAYS } from '../../vocabulary/limits';
import { createAskCycle, type Needs, needsOf } from '../askCycle';
import { createInFlight } from '../inFlight';
import type { DayChange, DayEdit, HoursRequest } from '../records';
import { createScreenModel, type ScreenModel } from '../screenModel';
import { createSteadyRoster } from '../steadyRoster';
import type { TimeGateway } from '../timeGateway';
import { createWaitLimit } from '../waitLimit';
import { type DayBlocks, type DaySide, sameWorkingTime, trimDayBlocks } from './dayBlocks';
import { HOURS_NOT_CONFIRMED, hoursEditWindow, type MakeUpSlot, upsertEdit } from './hoursEditorRules';
import { type HoursEditorView, hoursEditorView } from './hoursEditorView';
import { scheduleZone, workClock } from './schedules';

interface HoursDraft {
  readonly edits: readonly DayEdit[];
  readonly note: string;
  readonly shortenedDay: CalendarDay | null;
}

interface HoursForm {
  /** Sorted by day. */
  readonly edits: readonly DayEdit[];
  readonly note: string;
  readonly error: string | null;
  /** The day to make shorter; null until the member has chosen one. */
  readonly shortDay: CalendarDay | null;
  /** "end" leaves early, "start" begins late. */
  readonly shortEnd: DaySide;
  readonly shortMinutes: number;
  /** The day that was last made shorter: its hours are to be made up on others. */
  readonly anchor: CalendarDay | null;
}

export interface HoursEditorState extends HoursEditorView, Omit<HoursForm, 'anchor' | 'edits' | 'shortDay'> {
  readonly shortDay: CalendarDay;
  readonly loadTimedOut: boolean;
}

export interface HoursEditorOptions {
  readonly startDay?: CalendarDay;
  readonly shorter?: boolean;
  readonly initialDraft?: HoursDraft;
  /** Called when a sent change shows up in the server's records. */
  readonly onSettled?: (isDirect: boolean) => void;
}

export interface HoursEditorModel extends ScreenModel<HoursEditorState> {
  retryLoad(): void;
  /** Whether the day could be added; if not, `error` says why. */
  addEditDay(day: CalendarDay): boolean;
  /** Null puts the day back to the normal week. */
  setEditBlocks(day: CalendarDay, blocks: DayBlocks | null): void;
  /** Gives hours of its own to a day that was to go back to the normal week. */
  editInstead(day: CalendarDay): void;
  removeDay(day: CalendarDay): void;
  discard(): void;
  setNote(note: string): void;
  setShortDay(day: CalendarDay): void;
  setShortEnd(side: DaySide): void;
  setShortMinutes(minutes: number): void;
  /** Makes the chosen day shorter, in place of the one shortened before. Null if it can't be. */
  applyShorter(): CalendarDay | null;
  addMakeUp(slot: MakeUpSlot): void;
  submit(): void;
}

interface Sent {
  readonly changes: readonly DayChange[];
  readonly direct: boolean;
  /** The ids of the member's requests at the time of sending; undefined if they weren't loaded yet. */
  readonly known: ReadonlySet<string> | undefined;
  readonly stamps: ReadonlyMap<CalendarDay, number>;
}

const OUTSIDE = 'That day is outside the window a schedule change may cover.';

function isRequestOf({ id, state, changes }: HoursRequest, sent: Sent): boolean {
  if (sent.known ? sent.known.has(id) : state !== 'pending') return false;
  const asked = new Map(changes.map((change) => [change.dayKey, change.to]));
  const isAsked = ({ dayKey: day, to }: DayChange) => {
    const blocks = asked.get(day);
    return blocks !== undefined && sameWorkingTime(blocks, to);
  };
  return asked.size === sent.changes.length && sent.changes.every(isAsked);
}

function hasArrived(sent: Sent, { mine = [], deviationStamps, effectiveFor }: HoursEditorView): boolean {
  if (!sent.direct) return mine.some((request) => isRequestOf(request, sent));
  return sent.changes.every(
    ({ dayKey: day, to }) =>
      deviationStamps.get(day) !== sent.stamps.get(day) && sameWorkingTime(effectiveFor(day) ?? [], to),
  );
}

export function createHoursEditor(
  gateway: TimeGateway,
  first: Community,
  userId: string,
  options: HoursEditorOptions,
  clock: Clock,
): HoursEditorModel {
  const { id } = first;
  const { startDay, shorter = false, initialDraft, onSettled } = options;
  const todayKey = dayKey(clock.now());
  const form = createStore<HoursForm>({
    edits: initialDraft?.edits ?? [],
    note: initialDraft?.note ?? '',
    error: null,
    shortDay: initialDraft?.shortenedDay ?? startDay ?? null,
    shortEnd: 'end',
    shortMinutes: 60,
    anchor: initialDraft?.shortenedDay ?? null,
  });
  const cycle = createAskCycle(gateway, id, clock, needs);
  const wait = createWaitLimit(clock, () => !model.get().allLoaded);
  const steady = createSteadyRoster();
  const flight = createInFlight(gateway, clock, HOURS_NOT_CONFIRMED);

  const community = () => gateway.communities.all.get(id) ?? first;
  const schedulesHeld = () => gateway.time.memberSchedules.get(id)?.get(userId);

  /** The current day and minute in the time zone of the member's schedule. */
  function ownNow() {
    const now = clock.now();
    const { today, nowMinute } = workClock(scheduleZone(schedulesHeld() ?? [], now), now);
    return { ownToday: today, ownMinute: nowMinute };
  }

  function needs(): Needs {
    const { time, features } = gateway;
    const { firstDay, lastDay } = hoursEditWindow(todayKey, community().scheduleHorizonDays);
    const range = rangeContaining(time.scheduleDeviations.get(id)?.get(userId), firstDay);
    const [calendars, rules] = [time.holidayCalendars.get(id), time.workingRules.get(id)];
    return needsOf(
      [
        !!features.holidays && (!calendars || !!calendars.stale),
        'holidays',
        () => time.requestHolidayCalendars(id),
      ],
      [!!features.flexHours && (!rules || !!rules.stale), 'rules', () => time.requestWorkingRules(id)],
      [!schedulesHeld(), 'schedules', () => time.requestMemberSchedules(id, userId)],
      [
        !range || range.toDay < lastDay,
        `days to ${lastDay}`,
        () => time.requestScheduleDeviations(id, userId, firstDay, lastDay),
      ],
      [!time.scheduleRequests.get(id)?.mine, 'hours', () => time.requestScheduleRequests(id, 'mine')],
    );
  }

  const model = createScreenModel({
    sources: [gateway, form],
    flight,
    whileOpen: [cycle, wait],
    read() {
      const { time, features, authed } = gateway;
      return {
        ...form.get(),
        ...ownNow(),
        horizonDays: community().scheduleHorizonDays,
        schedules: schedulesHeld(),
        ranges: time.scheduleDeviations.get(id)?.get(userId),
        mine: time.scheduleRequests.get(id)?.mine,
        leave: time.leaveRequests.get(id)?.mine,
        calendars: time.holidayCalendars.get(id),
        rules: time.workingRules.get(id),
        holidaysOn: features.holidays === true,
        flexOn: features.flexHours === true,
        roster: steady(gateway.communities.rosters.get(id)),
        perms: gateway.communities.perms.get(id),
        online: authed,
        pending: flight.get().busy,
        refusal: flight.get().error,
        late: wait.get(),
      };
    },
    view(read): HoursEditorState {
      const { note, error, refusal, shortDay, shortEnd, shortMinutes, late } = read;
      const view = hoursEditorView({ ...read, userId, todayKey, startDay, shorter });
      return {
        ...view,
        note,
        error: error ?? refusal,
        // Today in the schedule's time zone may lie outside the editable days, which follow the device's.
        shortDay: shortDay ?? earlierDay(laterDay(read.ownToday, view.firstDay), view.lastDay),
        shortEnd,
        shortMinutes,
        loadTimedOut: late && !view.allLoaded,
      };
    },
  });

  /** Input is ignored while a change is being sent: it would be lost when the change lands. */
  function change(fields: Partial<HoursForm>): void {
    if (model.get().pending) return;
    flight.clearError();
    form.set({ ...form.get(), error: null, ...fields });
  }

  const inDayOrder = (edits: readonly DayEdit[]) =>
    [...edits].sort((a, b) => compareDays(a.dayKey, b.dayKey));
  const isOutside = (day: CalendarDay) => {
    const { firstDay, lastDay } = model.get();
    return day < firstDay || day > lastDay;
  };

  function whyNot(day: CalendarDay): string | null {
    const { edits, effectiveFor } = model.get();
    if (isOutside(day)) return OUTSIDE;
    if (edits.some((edit) => edit.dayKey === day)) return 'That day is already in this change.';
    if (edits.length >= MAX_CHANGE_DAYS) {
      return `A schedule change can cover at most ${MAX_CHANGE_DAYS} days.`;
    }
    return effectiveFor(day)
      ? null
      : 'You have no working schedule on that day, so there is nothing to change there.';
  }

  const setEditBlocks = (day: CalendarDay, blocks: DayBlocks | null) =>
    change({
      edits: form.get().edits.map((edit) => (edit.dayKey === day ? { dayKey: day, blocks } : edit)),
    });

  return {
    ...model,
    retryLoad() {
      cycle.retry();
      wait.restart();
    },
    addEditDay(day) {
      if (!day) return false;
      const { edits, effectiveFor, pending } = model.get();
      const error = whyNot(day);
      change(
        error ? { error } : { edits: inDayOrder([...edits, { dayKey: day, blocks: effectiveFor(day) }]) },
      );
      return !error && !pending;
    },
    setEditBlocks,
    editInstead: (day) => setEditBlocks(day, model.get().effectiveFor(day) ?? []),
    removeDay: (day) => change({ edits: form.get().edits.filter((edit) => edit.dayKey !== day) }),
    discard: () => change({ edits: [], note: '' }),
    setNote: (note) => change({ note }),
    setShortDay: (shortDay) => change({ shortDay }),
    setShortEnd: (shortEnd) => change({ shortEnd }),
    setShortMinutes: (shortMinutes) => change({ shortMinutes }),
    applyShorter() {
      const { shortDay, shortEnd, shortMinutes, effectiveFor, pending } = model.get();
      if (pending) return null;
      const blocks = effectiveFor(shortDay);
      if (isOutside(shortDay) || !blocks?.length) {
        const nothing = 'You do not work that day, so there is nothing to make shorter.';
        change({ error: isOutside(shortDay) ? OUTSIDE : nothing });
        return null;
      }
      const { edits, anchor } = form.get();
      const others = edits.filter((edit) => edit.dayKey !== anchor);
      const shorterDay = trimDayBlocks(blocks, shortMinutes, shortEnd);
      change({ edits: upsertEdit(others, shortDay, shorterDay), anchor: shortDay });
      return shortDay;
    },
    addMakeUp: ({ dayKey: day, blocks }) => change({ edits: upsertEdit(form.get().edits, day, blocks) }),
    submit() {
      const { canSubmit, realChanges, direct, mine, deviationStamps, note } = model.get();
      if (!canSubmit) return;
      const { edits } = form.get();
      const sent: Sent = {
        changes: realChanges,
        direct,
        known: mine && new Set(mine.map((one) => one.id)),
        stamps: deviationStamps,
      };
      const writes = realChanges.map(({ dayKey: day, to, revert }) => ({
        dayKey: day,
        blocks: revert ? null : to,
      }));
      patch(form, { error: null });
      flight.press({
        ...(direct
          ? {
              type: 'schedule-deviation-set',
              ref: userId,
              send: () => gateway.time.setScheduleDeviations(id, userId, writes),
            }
          : {
              type: 'schedule-change-request',
              send: () => gateway.time.requestScheduleChange(id, writes, note.trim()),
            }),
        hasLanded: () => hasArrived(sent, model.get()),
        onLanded() {
          // Edits made since, after a timeout, are kept.
          if (form.get().edits !== edits) return;
          form.set({ ...form.get(), edits: [], note: '', error: null, anchor: null });
          onSettled?.(direct);
        },
      });
    },
  };
}
