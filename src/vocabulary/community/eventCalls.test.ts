import { expect, it } from 'vitest';
import {
  allDayInstants,
  allDaySpanError,
  canJoinEvent,
  type EventCallPhase,
  type EventJoinInput,
  eventDayRange,
  eventJoinAffordance,
  eventRoomArrival,
  nextEventCallPhase,
} from './eventCalls';

const MIN = 60_000;
const start = new Date(2025, 4, 14, 12).getTime();
const event = { id: 'e', startsAt: start, endsAt: start + 60 * MIN };

it('opens a meeting a quarter of an hour around its time', () => {
  const times = [
    start - 15 * MIN - 1,
    start - 15 * MIN,
    event.endsAt + 15 * MIN,
    event.endsAt + 15 * MIN + 1,
  ];
  expect(times.map((now) => canJoinEvent(event, now))).toEqual([false, true, true, false]);
  expect(canJoinEvent({ ...event, allDay: true }, start)).toBe(false);
  expect(canJoinEvent({ ...event, endsAt: start + 24 * 60 * MIN + 1 }, start)).toBe(false);
});

it('follows a bound call until it has moved for good', () => {
  const steps = [undefined, false, true, undefined, false, undefined, true, false];
  const phases: EventCallPhase[] = [];
  for (const live of steps) phases.push(nextEventCallPhase(phases.at(-1) ?? 'pending', live));
  expect(phases).toEqual(['pending', 'pending', 'live', 'live', 'released', 'released', 'moved', 'moved']);
});

it('gives the join control one state', () => {
  const base: EventJoinInput = {
    event,
    now: start,
    canJoinCalls: true,
    eventCall: null,
    callBusy: false,
    joining: false,
  };
  const here = { eventId: 'e', phase: 'live' } as const;
  const moved = { eventId: 'e', phase: 'moved' } as const;
  const late = start + 999 * MIN;
  const cases: [Partial<EventJoinInput>, string][] = [
    [{}, 'join'],
    [{ canJoinCalls: false }, 'hidden'],
    [{ callBusy: true }, 'busy'],
    [{ callBusy: true, joining: true }, 'joining'],
    [{ eventCall: here, now: late }, 'here'],
    [{ eventCall: here, now: late, joining: true }, 'here'],
    [{ eventCall: here, joining: true }, 'joining'],
    [{ eventCall: moved }, 'rejoin'],
    [{ eventCall: moved, now: late }, 'hidden'],
    [{ eventCall: { eventId: 'other', phase: 'live' }, callBusy: true }, 'busy'],
  ];
  expect(cases.map(([more]) => eventJoinAffordance({ ...base, ...more }))).toEqual(cases.map((c) => c[1]));
});

it('tells what a newly opened room means', () => {
  const base = { inCall: true, room: 'r1', roomId: 'r2', boundEventId: 'e', eventId: 'e', appActive: true };
  const arrivals = [
    base,
    { ...base, room: 'r2' },
    { ...base, boundEventId: 'f' },
    { ...base, inCall: false },
    { ...base, inCall: false, appActive: false },
  ].map(eventRoomArrival);
  expect(arrivals).toEqual(['switch', 'same-room', 'busy', 'enter', 'background']);
});

it('counts all-day events in calendar days', () => {
  expect(allDaySpanError('2025-03-01', '2025-03-31')).toBeNull();
  expect(allDaySpanError('2025-03-01', '2025-04-01')).toBe('An event cannot run longer than 31 days.');
  expect(allDaySpanError('2025-03-02', '2025-03-01')).toMatch(/on or after/);
  expect(allDaySpanError('2025-02-30', '2025-03-01')).toMatch(/^Pick/);

  const instants = allDayInstants('2025-05-14', '2025-05-15');
  expect(instants).toEqual({
    startsAt: new Date(2025, 4, 14).getTime(),
    endsAt: new Date(2025, 4, 16).getTime(),
  });
  expect(eventDayRange(instants)).toEqual({ fromDay: '2025-05-14', toDay: '2025-05-15' });
});
