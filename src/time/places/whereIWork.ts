// The model of the form by which members say where they work on a day, or on several.
import type { Clock } from '../../platform/clock';
import { randomUuid } from '../../platform/crypto/random';
import { createStore, type Readable } from '../../state/store';
import type { Community } from '../../vocabulary/community/communities';
import { type CalendarDay, type DaySpan, earlierDay, shiftDay } from '../../vocabulary/dates/calendar';
import { MAX_WORK_LOCATION_RANGE_DAYS } from '../../vocabulary/limits';
import { createInFlight, type Flight } from '../inFlight';
import { createScreenModel, type ScreenModel } from '../screenModel';
import type { TimeGateway } from '../timeGateway';
import {
  pickWorkPart,
  sameWorkDraft,
  WORK_FORM_CLEAR_HELD,
  WORK_FORM_NOTHING_TO_CLEAR,
  WORK_FORM_OFFLINE,
  WORK_FORM_REPLACES_HALVES,
  WORK_FORM_SAVED,
  WORK_FORM_UNCHANGED,
  type WorkDayMark,
  type WorkDraft,
  workDayMarks,
  workDraftWrite,
  workFormLimitIssues,
  workPlaceFields,
  workRangeReplacesHalves,
  workSeedDraft,
  workStretchOf,
  workWriteChangesNothing,
} from './whereIWorkRules';
import type { WorkLocationPart } from './workDays';
import { normalizeWorkLimit, type WorkLimit } from './workLimit';
import { type WorkLocationWrite, workLocationRefusal } from './workPlaces';
import type { WorkDays } from './workRead';

export interface WhereIWorkState {
  readonly draft: WorkDraft;
  readonly dirty: boolean;
  readonly oneDay: boolean;
  /** Why the form can't be saved; null if it can. */
  readonly blocked: string | null;
  readonly clearBlocked: string | null;
  /** How the change breaks the company's limit, where that limit only warns. */
  readonly limitWarning: string | null;
  /** All days of the mark that the form was opened on, offered as a choice; null if the draft has them already. */
  readonly stretch: DaySpan | null;
  readonly offline: boolean;
  readonly flight: Flight;
  readonly status: string;
}

export interface WhereIWork extends ScreenModel<WhereIWorkState> {
  set(fields: Partial<WorkDraft>): void;
  pickPart(part: WorkLocationPart): void;
  save(): void;
  clear(): void;
}

interface Options {
  readonly day: CalendarDay;
  /** Called once the days are saved, unless the form was changed since. */
  readonly onSaved: () => void;
}

function judge(draft: WorkDraft, read: WorkDays, userId: string, limit: WorkLimit | null) {
  const write = workDraftWrite(draft);
  const clearing: WorkLocationWrite = { ...write, location: null };
  const issues = workFormLimitIssues(write, read, userId, limit);
  const clearHeld = limit?.block ? (workFormLimitIssues(clearing, read, userId, limit)[0] ?? null) : null;
  const refusal = (asked: WorkLocationWrite, unchanged: string) =>
    workLocationRefusal(asked, read.window) ??
    (workWriteChangesNothing(asked, read, userId) ? unchanged : null);
  return {
    write,
    clearing,
    clearHeld,
    blocked: refusal(write, WORK_FORM_UNCHANGED) ?? (limit?.block ? (issues[0] ?? null) : null),
    clearBlocked: refusal(clearing, WORK_FORM_NOTHING_TO_CLEAR) ?? clearHeld,
    limitWarning: limit?.block ? null : issues.join(' ') || null,
    replacesHalves: workRangeReplacesHalves(write, read, userId),
  };
}

export function createWhereIWork(
  gateway: TimeGateway,
  first: Community,
  userId: string,
  read: Readable<WorkDays>,
  { day, onSaved }: Options,
  clock: Clock,
): WhereIWork {
  const { id } = first;
  const seed: readonly WorkDayMark[] = workDayMarks(read.get(), userId, day);
  const stretch = workStretchOf(seed);
  const draft = createStore(workSeedDraft(seed, day), sameWorkDraft);
  const baseline = createStore(draft.get(), sameWorkDraft);
  const flight = createInFlight(gateway, clock);

  function askFor({ fromDay, toDay }: DaySpan): void {
    for (let from = fromDay; from <= toDay; from = shiftDay(from, MAX_WORK_LOCATION_RANGE_DAYS)) {
      const to = earlierDay(toDay, shiftDay(from, MAX_WORK_LOCATION_RANGE_DAYS - 1));
      gateway.workPlaces.requestWorkLocations(id, from, to);
    }
  }

  const model = createScreenModel({
    sources: [gateway, read, draft, baseline],
    flight,
    read: () => ({
      days: read.get(),
      draft: draft.get(),
      baseline: baseline.get(),
      flight: flight.get(),
      online: gateway.authed,
      limit: (gateway.communities.all.get(id) ?? first).workLimit,
    }),
    view(now) {
      const { clearHeld, replacesHalves, ...judged } = judge(
        now.draft,
        now.days,
        userId,
        normalizeWorkLimit(now.limit),
      );
      const { blocked, clearBlocked } = judged;
      const dirty = !sameWorkDraft(now.draft, now.baseline);
      const { fromDay, toDay } = now.draft;
      let status = '';
      if (!now.online) status = WORK_FORM_OFFLINE;
      // A form that was only opened doesn't say that there is nothing to change.
      else if (blocked !== null && (dirty || blocked !== WORK_FORM_UNCHANGED)) status = blocked;
      else if (replacesHalves) status = WORK_FORM_REPLACES_HALVES;
      else if (now.flight.done > 0 && !dirty && !now.flight.busy) status = WORK_FORM_SAVED;
      else if (clearHeld !== null && clearHeld === clearBlocked) status = WORK_FORM_CLEAR_HELD + clearHeld;
      return {
        ...judged,
        draft: now.draft,
        dirty,
        oneDay: fromDay === toDay,
        stretch: stretch && (stretch.fromDay !== fromDay || stretch.toDay !== toDay) ? stretch : null,
        offline: !now.online,
        flight: now.flight,
        status,
      };
    },
  });

  const change = (next: WorkDraft) => {
    if (sameWorkDraft(next, draft.get())) return;
    flight.clearError();
    draft.set(next);
  };

  function write(marks: WorkLocationWrite, next: WorkDraft): void {
    const nonce = randomUuid();
    const entered = draft.get();
    flight.press({
      type: 'work-location-set',
      ref: nonce,
      send: () => gateway.workPlaces.setWorkLocation(id, marks, nonce),
      hasLanded: () =>
        gateway.workPlaces.workLocationApplied.get(id)?.includes(nonce) ||
        workWriteChangesNothing(marks, read.get(), userId),
      lookAgain: () => askFor(marks),
      onLanded() {
        const isUntouched = sameWorkDraft(draft.get(), entered);
        baseline.set(next);
        if (!isUntouched) return;
        draft.set(next);
        onSaved();
      },
    });
  }

  return {
    ...model,
    set: (fields) => change({ ...draft.get(), ...fields }),
    pickPart: (part) => change(pickWorkPart(draft.get(), part, seed)),
    save() {
      const { blocked, offline, flight: under, write: marks } = model.get();
      if (blocked === null && !offline && !under.busy) write(marks, draft.get());
    },
    clear() {
      const { clearBlocked, offline, flight: under, clearing } = model.get();
      if (clearBlocked !== null || offline || under.busy) return;
      write(clearing, { ...draft.get(), ...workPlaceFields(null) });
    },
  };
}
