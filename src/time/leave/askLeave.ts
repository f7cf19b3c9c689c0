// The model of the form by which a member asks for leave. A sent request has landed once it shows up among the member's
// own, not when it went out.
import type { Clock } from '../../platform/clock';
import { createStore, patch, type Readable } from '../../state/store';
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import { HOURS_NOT_CONFIRMED } from '../hours/hoursEditorRules';
import { createInFlight } from '../inFlight';
import type { LeavePot, LeaveRequest, LeaveSpan } from '../records';
import { createScreenModel, type ScreenModel } from '../screenModel';
import type { TimeGateway } from '../timeGateway';
import { type AskLeaveView, askLeaveView, type LeaveForm, type LeavePart, shownHours } from './askLeaveView';
import type { MyTimeState } from './myTime';

export interface AskLeaveState extends AskLeaveView {
  /** Why the last request failed: the server's own words, or that no answer came. */
  readonly error: string | null;
}

export interface AskLeaveOptions {
  readonly initialDraft?: LeaveForm | undefined;
  readonly initialFrom?: CalendarDay | undefined;
  readonly initialTo?: CalendarDay | undefined;
  /** Called once the server has stored the request. */
  readonly onLanded: () => void;
}

export interface AskLeave extends ScreenModel<AskLeaveState> {
  setTypeId(typeId: string): void;
  setFrom(day: CalendarDay): void;
  setTo(day: CalendarDay): void;
  setNote(note: string): void;
  setPot(pot: LeavePot): void;
  pickPart(part: LeavePart): void;
  setHours(end: 'start' | 'end', minute: number): void;
  send(): void;
  /** The unfinished form, to go on with later; null if it is empty, being sent or done. */
  draftToPark(): LeaveForm | null;
}

interface Sent {
  readonly typeId: string;
  readonly fromDay: CalendarDay;
  readonly toDay: CalendarDay;
  readonly hours: LeaveSpan | null;
  /** The ids of the member's requests at the time of sending. */
  readonly known: ReadonlySet<string>;
}

const NO_HOURS = { startMinute: null, endMinute: null };
const DAY_END = 24 * 60;

const isSent = ({ id, typeId, fromDay, toDay, span }: LeaveRequest, sent: Sent): boolean =>
  !sent.known.has(id) &&
  typeId === sent.typeId &&
  fromDay === sent.fromDay &&
  toDay === sent.toDay &&
  span?.startMinute === sent.hours?.startMinute &&
  span?.endMinute === sent.hours?.endMinute;

export function createAskLeave(
  gateway: TimeGateway,
  myTime: Readable<MyTimeState>,
  options: AskLeaveOptions,
  clock: Clock,
): AskLeave {
  const { initialDraft, initialFrom = '', initialTo = initialFrom, onLanded } = options;
  const { liveTypes } = myTime.get();
  const form = createStore<LeaveForm>(
    initialDraft ?? {
      typeId: liveTypes.length === 1 ? liveTypes[0]!.id : '',
      from: initialFrom,
      to: initialTo,
      note: '',
      pot: 'carried',
      part: 'full',
      hours: NO_HOURS,
    },
  );
  const flight = createInFlight(gateway, clock, HOURS_NOT_CONFIRMED);
  let hasLanded = false;

  const model = createScreenModel({
    sources: [gateway, myTime, form],
    flight,
    read: () => ({ t: myTime.get(), entered: form.get(), flight: flight.get(), online: gateway.authed }),
    view: ({ t, entered, flight: { busy, error }, online }): AskLeaveState => ({
      ...askLeaveView(entered, t, { sending: busy, online }),
      error,
    }),
  });

  /** Input is ignored while the request is being sent: it would be lost when the form closes. */
  const change = (fields: Partial<LeaveForm>) => {
    if (flight.get().busy) return;
    flight.clearError();
    patch(form, fields);
  };

  return {
    ...model,
    setTypeId: (typeId) => change({ typeId }),
    setFrom(from) {
      const { to } = form.get();
      change(from && to < from ? { from, to: from } : { from });
    },
    setTo: (to) => change({ to }),
    setNote: (note) => change({ note }),
    setPot: (pot) => change({ pot }),
    pickPart(part) {
      const { shownPart, hours } = shownHours(form.get(), myTime.get());
      change(part === 'other' && shownPart !== 'other' && hours ? { part, hours } : { part });
    },
    setHours(end, minute) {
      const { shownStart, shownEnd } = shownHours(form.get(), myTime.get());
      const length =
        shownStart !== null && shownEnd !== null && shownEnd > shownStart ? shownEnd - shownStart : null;
      let [startMinute, endMinute] = end === 'start' ? [minute, shownEnd] : [shownStart, minute];
      const isTurned = startMinute !== null && endMinute !== null && endMinute <= startMinute;
      if (isTurned && length !== null) {
        if (end === 'start') endMinute = Math.min(minute + length, DAY_END);
        else startMinute = Math.max(minute - length, 0);
      }
      change({ part: 'other', hours: { startMinute, endMinute } });
    },
    send() {
      const { canSend, typeId, from, to, note, pot, offerPot, hours } = model.get();
      if (!canSend) return;
      const { communityId, mine = [] } = myTime.get();
      const entered = form.get();
      const known = new Set(mine.map((request) => request.id));
      const sent: Sent = { typeId, fromDay: from, toDay: to, hours, known };
      flight.press({
        type: 'leave-request',
        send: () =>
          gateway.time.requestLeave(
            communityId,
            typeId,
            from,
            to,
            note.trim(),
            offerPot ? pot : undefined,
            hours ?? undefined,
          ),
        hasLanded: () => myTime.get().mine?.some((request) => isSent(request, sent)) ?? false,
        onLanded() {
          // The form was changed since, after a timeout, so it stays open.
          if (form.get() !== entered) return;
          hasLanded = true;
          onLanded();
        },
      });
    },
    draftToPark() {
      const entered = form.get();
      const { typeId, from, to, note, hours } = entered;
      if (hasLanded || flight.get().busy || !(typeId || from || to || note)) return null;
      const isWhole = hours.startMinute !== null && hours.endMinute !== null;
      return isWhole ? entered : { ...entered, hours: NO_HOURS };
    },
  };
}
