// How a community's events are listed and described.

import type { CommunityEvent, Rsvp } from '../../../vocabulary/community/communities';
import { canJoinEvent } from '../../../vocabulary/community/eventCalls';
import { type CalendarDay, dayKey, dayNumberFromCalendarDay } from '../../../vocabulary/dates/calendar';
import { calendarDayLabel, relativeRemaining, relativeUntil } from '../../../vocabulary/dates/timeLabels';

/** 'pending' stands for a missing answer. */
type RsvpAnswer = Rsvp | 'pending';

export const RSVP_CHOICES: readonly { readonly value: Rsvp; readonly label: string }[] = [
  { value: 'yes', label: 'Going' },
  { value: 'maybe', label: 'Maybe' },
  { value: 'no', label: "Can't" },
];

export const myRsvp = ({ attendees }: CommunityEvent, selfId: string | null): RsvpAnswer =>
  (selfId !== null && attendees?.find(({ userId }) => userId === selfId)?.rsvp) || 'pending';

export const goingCount = ({ attendees = [] }: CommunityEvent): number =>
  attendees.filter(({ rsvp }) => rsvp === 'yes').length;

type EventPhase = 'upcoming' | 'running' | 'over';

interface WholeDays {
  readonly startDay: CalendarDay;
  readonly endDay: CalendarDay;
}

const wholeDaysOf = ({ allDay, startDay, endDay }: CommunityEvent): WholeDays | undefined =>
  allDay && startDay && endDay ? { startDay, endDay } : undefined;

function phaseWithin<T>(now: T, start: T, end: T): EventPhase {
  if (now > end) return 'over';
  return now >= start ? 'running' : 'upcoming';
}

/** A meeting that runs over counts as running while others can still join its call. */
export function eventPhase(event: CommunityEvent, now: number): EventPhase {
  const days = wholeDaysOf(event);
  if (days) return phaseWithin(dayKey(now), days.startDay, days.endDay);
  const phase = phaseWithin(now, event.startsAt, event.endsAt);
  return phase === 'over' && event.live && canJoinEvent(event, now) ? 'running' : phase;
}

export const upcomingEvents = (events: readonly CommunityEvent[], now: number): readonly CommunityEvent[] =>
  events.filter((event) => eventPhase(event, now) !== 'over');

export function eventCountdown(event: CommunityEvent, now: number): string {
  const phase = eventPhase(event, now);
  if (phase === 'over') return 'Ended';
  const days = wholeDaysOf(event);
  if (!days) {
    if (now > event.endsAt) return 'Running over';
    return phase === 'running'
      ? relativeRemaining('Ends', event.endsAt, now)
      : relativeUntil('Starts', event.startsAt, now);
  }
  const today = dayKey(now);
  const { startDay, endDay } = days;
  if (phase === 'running') return endDay === today ? 'Today' : `Until ${calendarDayLabel(endDay, today)}`;
  const left = dayNumberFromCalendarDay(startDay) - dayNumberFromCalendarDay(today);
  if (left === 1) return 'Starts tomorrow';
  return left < 7 ? `Starts in ${left}d` : `Starts on ${calendarDayLabel(startDay, today)}`;
}

export interface AgendaRow {
  readonly event: CommunityEvent;
  /** How many more events of its series the row stands for. */
  readonly hidden: number;
  /** The first row of a series that the person has unfolded. */
  readonly unfolded: boolean;
}

/** An event that was moved on its own is listed apart from its series. */
const foldingSeries = ({ seriesId, detached }: CommunityEvent): string | undefined =>
  detached ? undefined : seriesId;

/** One row for each series, except for the unfolded ones. */
export function foldAgenda(
  events: readonly CommunityEvent[],
  unfoldedSeries: ReadonlySet<string>,
): readonly AgendaRow[] {
  const counts = new Map<string, number>();
  for (const event of events) {
    const series = foldingSeries(event);
    if (series) counts.set(series, (counts.get(series) ?? 0) + 1);
  }
  const begun = new Set<string>();
  return events.flatMap((event) => {
    const series = foldingSeries(event);
    if (!series) return { event, hidden: 0, unfolded: false };
    const isFirst = !begun.has(series);
    begun.add(series);
    if (unfoldedSeries.has(series)) return { event, hidden: 0, unfolded: isFirst };
    return isFirst ? { event, hidden: (counts.get(series) ?? 1) - 1, unfolded: false } : [];
  });
}
