// The model of the form for the usual week. Weekdays that the member hasn't touched follow the server: the week may
// have been changed on another device.
import type { Clock } from '../../platform/clock';
import { randomUuid } from '../../platform/crypto/random';
import { createStore, type Readable } from '../../state/store';
import type { Community } from '../../vocabulary/community/communities';
import { createInFlight, type Flight } from '../inFlight';
import { createScreenModel, type ScreenModel } from '../screenModel';
import type { TimeGateway } from '../timeGateway';
import { sameWorkPattern, type UsualWeek } from './usualWeek';
import {
  setWorkPatternDay,
  setWorkPatternHalf,
  toggleWorkPatternSplit,
  type WorkPatternChoice,
  type WorkPatternDraft,
  workPatternBlocked,
  workPatternDraftOf,
  workPatternOfDraft,
  workPatternOwnMarks,
  workPatternWarning,
} from './usualWeekRules';
import { WORK_FORM_OFFLINE, WORK_FORM_SAVED } from './whereIWorkRules';
import { normalizeWorkLimit } from './workLimit';
import type { WorkDays } from './workRead';

interface UsualWeekState {
  readonly draft: WorkPatternDraft;
  readonly dirty: boolean;
  /** Why the form can't be saved; null if it can. */
  readonly blocked: string | null;
  readonly limitWarning: string | null;
  readonly canClear: boolean;
  readonly offline: boolean;
  readonly flight: Flight;
  readonly status: string;
}

export interface UsualWeekForm extends ScreenModel<UsualWeekState> {
  setDay(weekday: number, choice: WorkPatternChoice): void;
  setHalf(weekday: number, half: 'am' | 'pm', choice: WorkPatternChoice): void;
  toggleSplit(weekday: number): void;
  save(): void;
  clear(): void;
}

const UNTOUCHED: WorkPatternDraft = new Map();

export function createUsualWeekForm(
  gateway: TimeGateway,
  first: Community,
  userId: string,
  read: Readable<WorkDays>,
  /** Called once the week is saved, unless the form was changed since. */
  onSaved: () => void,
  clock: Clock,
): UsualWeekForm {
  const { id } = first;
  const touched = createStore(UNTOUCHED);
  const flight = createInFlight(gateway, clock);

  const heldWeek = () => read.get().patternOf(userId);
  const draftNow = (): WorkPatternDraft => new Map([...workPatternDraftOf(heldWeek()), ...touched.get()]);

  const model = createScreenModel({
    sources: [gateway, read, touched],
    flight,
    read: () => ({
      days: read.get(),
      touched: touched.get(),
      flight: flight.get(),
      online: gateway.authed,
      limit: (gateway.communities.all.get(id) ?? first).workLimit,
    }),
    view(now): UsualWeekState {
      const held = now.days.patternOf(userId);
      const draft = draftNow();
      const week = workPatternOfDraft(draft);
      const mine = workPatternOwnMarks(now.days, userId);
      const limit = normalizeWorkLimit(now.limit);
      const dirty = !sameWorkPattern(week, held);
      const blocked = workPatternBlocked(week, held, limit, mine);
      let status = '';
      if (!now.online) status = WORK_FORM_OFFLINE;
      else if (blocked !== null && dirty) status = blocked;
      else if (now.flight.done > 0 && !dirty && !now.flight.busy) status = WORK_FORM_SAVED;
      return {
        draft,
        dirty,
        blocked,
        limitWarning: workPatternWarning(week, held, limit, mine),
        canClear: held.length > 0,
        offline: !now.online,
        flight: now.flight,
        status,
      };
    },
  });

  const change = (weekday: number, next: WorkPatternDraft) => {
    flight.clearError();
    touched.set(new Map(touched.get()).set(weekday, next.get(weekday)!));
  };

  function write(week: UsualWeek): void {
    const nonce = randomUuid();
    flight.press({
      type: 'work-pattern-set',
      ref: nonce,
      send: () => gateway.workPlaces.setWorkPattern(id, week, nonce),
      hasLanded() {
        const { workPatternApplied, workPatterns } = gateway.workPlaces;
        if (workPatternApplied.get(id)?.includes(nonce)) return true;
        // While no weeks are loaded, a cleared week would wrongly seem saved.
        const weeks = workPatterns.get(id)?.byUser;
        return weeks !== undefined && sameWorkPattern(weeks.get(userId) ?? [], week);
      },
      lookAgain: () => gateway.workPlaces.requestWorkPatterns(id),
      onLanded() {
        if (!sameWorkPattern(workPatternOfDraft(draftNow()), week)) return;
        touched.set(UNTOUCHED);
        onSaved();
      },
    });
  }

  return {
    ...model,
    setDay: (weekday, choice) => change(weekday, setWorkPatternDay(draftNow(), weekday, choice)),
    setHalf: (weekday, half, choice) =>
      change(weekday, setWorkPatternHalf(draftNow(), weekday, half, choice)),
    toggleSplit: (weekday) => change(weekday, toggleWorkPatternSplit(draftNow(), weekday)),
    save() {
      const { blocked, offline, flight: under } = model.get();
      if (blocked === null && !offline && !under.busy) write(workPatternOfDraft(draftNow()));
    },
    clear() {
      const { canClear, offline, flight: under } = model.get();
      if (!canClear || offline || under.busy) return;
      touched.set(workPatternDraftOf([]));
      write([]);
    },
  };
}
