// Calls that belong to a community event, and the days of events that last whole days.
import {
  type CalendarDay,
  type DaySpan,
  dayNumberFromCalendarDay,
  daySpanKeys,
  isCalendarDay,
  parseLocalDateTimeValue,
  startOfDay,
  startOfDayAfter,
} from '../dates/calendar';
import { calendarDayLabel, dayAndTimeRangeLabel } from '../dates/timeLabels';
import { EVENT_JOIN_GRACE_SEC, MAX_EVENT_DURATION_SEC, MAX_EVENT_SPAN_DAYS } from '../limits';
import type { CommunityEvent } from './communities';

type EventTimes = Pick<CommunityEvent, 'startsAt' | 'endsAt' | 'allDay' | 'startDay' | 'endDay'>;

/**
 * The phase of a running call that belongs to an event: `pending` until the event is first seen live, then `live`;
 * `released` once the event is no longer live; `moved` when it is live again, as that call is held in another room.
 */
export type EventCallPhase = 'pending' | 'live' | 'released' | 'moved';

type EventJoinFailure = 'offline' | 'no-reply' | 'dropped' | 'refused';
export type EventJoinResult =
  { readonly ok: true } | { readonly ok: false; readonly reason: EventJoinFailure };

export type EventJoinAffordance = 'join' | 'joining' | 'rejoin' | 'busy' | 'here' | 'hidden';
export type EventRoomArrival = 'same-room' | 'busy' | 'switch' | 'enter' | 'background';

export const REJOIN_WHY = 'The call for this meeting has moved — rejoin to get back with everyone';
export const JOINING_LABEL = 'Joining…';

/** True for an event that marks a date rather than a meeting; it never offers a call. */
export const isEventMarker = (event: EventTimes): boolean =>
  event.allDay === true || event.endsAt - event.startsAt > MAX_EVENT_DURATION_SEC * 1000;

export function canJoinEvent(event: EventTimes, now: number): boolean {
  const grace = EVENT_JOIN_GRACE_SEC * 1000;
  return !isEventMarker(event) && event.startsAt - grace <= now && now <= event.endsAt + grace;
}

/** `live` is absent when the event is missing from the list, which says nothing about its call. */
export function nextEventCallPhase(phase: EventCallPhase, live: boolean | undefined): EventCallPhase {
  if (live === undefined) return phase;
  if (phase === 'pending') return live ? 'live' : 'pending';
  if (phase === 'live') return live ? 'live' : 'released';
  return live ? 'moved' : phase;
}

export interface EventJoinInput {
  readonly event: EventTimes & Pick<CommunityEvent, 'id'>;
  readonly now: number;
  readonly canJoinCalls: boolean;
  /** The event call that the member is in. */
  readonly eventCall: { readonly eventId: string; readonly phase: EventCallPhase } | null;
  /** The member is in some other call. */
  readonly callBusy: boolean;
  /** A join of this event is waiting for its answer. */
  readonly joining: boolean;
}

export function eventJoinAffordance(input: EventJoinInput): EventJoinAffordance {
  const { event, now, canJoinCalls, eventCall, callBusy, joining } = input;
  const bound = eventCall?.eventId === event.id;
  const here = bound && eventCall.phase !== 'moved';
  if (here && !joining) return 'here';
  if (!canJoinCalls || !canJoinEvent(event, now)) return here ? 'here' : 'hidden';
  if (joining) return 'joining';
  if (bound) return 'rejoin';
  return callBusy ? 'busy' : 'join';
}

interface EventRoomInput {
  readonly inCall: boolean;
  /** The room of the call that the member is in. */
  readonly room: string;
  /** The event's new room. */
  readonly roomId: string;
  /** The event that the running call is bound to. */
  readonly boundEventId: string | null | undefined;
  readonly eventId: string;
  readonly appActive: boolean;
}

/** How the member's phone reacts when the server opens the call room of an event. */
export function eventRoomArrival(input: EventRoomInput): EventRoomArrival {
  if (!input.inCall) return input.appActive ? 'enter' : 'background';
  if (input.room === input.roomId) return 'same-room';
  return input.boundEventId === input.eventId ? 'switch' : 'busy';
}

/** Null for a refusal: the server also sends its reason as an error of the community, which is shown. */
export function eventJoinFailureMessage(reason: EventJoinFailure | (string & {})): string | null {
  switch (reason) {
    case 'offline':
      return 'You’re offline — reconnect and press Join again';
    case 'no-reply':
      return 'Couldn’t join the call — the server didn’t answer. Try again in a moment';
    case 'dropped':
      return 'Lost the connection while joining — press Join again';
    case 'refused':
      return null;
    default:
      return reason;
  }
}

const allDayRange = ({ allDay, startDay, endDay }: EventTimes): DaySpan | undefined =>
  allDay && startDay && endDay ? { fromDay: startDay, toDay: endDay } : undefined;

export function eventDayRange(event: EventTimes): DaySpan {
  const range = allDayRange(event);
  if (range) return range;
  const days = daySpanKeys(event.startsAt, event.endsAt);
  return { fromDay: days[0]!, toDay: days.at(-1)! };
}

/** Both days included. */
const allDayCount = (startDay: CalendarDay, endDay: CalendarDay): number =>
  dayNumberFromCalendarDay(endDay) - dayNumberFromCalendarDay(startDay) + 1;

export function allDaySpanError(startDay: string, endDay: string): string | null {
  if (!isCalendarDay(startDay) || !isCalendarDay(endDay)) return 'Pick a start and end date.';
  if (endDay < startDay) return 'It has to end on or after the day it starts.';
  return allDayCount(startDay, endDay) > MAX_EVENT_SPAN_DAYS
    ? `An event cannot run longer than ${MAX_EVENT_SPAN_DAYS} days.`
    : null;
}

// Noon exists on every day; midnight may not.
const noonOf = (day: CalendarDay): number => parseLocalDateTimeValue(`${day}T12:00`) ?? Number.NaN;

export const allDayInstants = (
  startDay: CalendarDay,
  endDay: CalendarDay,
): { startsAt: number; endsAt: number } => ({
  startsAt: startOfDay(noonOf(startDay)),
  endsAt: startOfDayAfter(noonOf(endDay), 1),
});

function allDayRangeLabel(startDay: CalendarDay, endDay: CalendarDay, referenceDay?: CalendarDay): string {
  const start = calendarDayLabel(startDay, referenceDay);
  return startDay === endDay
    ? `${start} · All day`
    : `${start} – ${calendarDayLabel(endDay, referenceDay)} · All day`;
}

export function eventWhenLabel(event: EventTimes, referenceDay?: CalendarDay): string {
  const range = allDayRange(event);
  return range
    ? allDayRangeLabel(range.fromDay, range.toDay, referenceDay)
    : dayAndTimeRangeLabel(event.startsAt, event.endsAt, referenceDay);
}
