import { expect, test } from 'vitest';
import type { CommunityEvent } from '../../../vocabulary/community/communities';
import { eventCountdown, eventPhase, foldAgenda, goingCount, myRsvp, upcomingEvents } from './eventRules';

const MINUTE = 60_000;
const noon = new Date(2026, 4, 13, 12).getTime();
const event = (id: string, more: Partial<CommunityEvent> = {}): CommunityEvent => ({
  id,
  communityId: 'c',
  title: id,
  description: '',
  startsAt: noon,
  endsAt: noon + 60 * MINUTE,
  ...more,
});

test.each([
  [-1, 'upcoming', 'Starts now'],
  [0, 'running', 'Ends in 1h'],
  [60 * MINUTE, 'running', 'Ends now'],
  [60 * MINUTE + 1, 'over', 'Ended'],
])('an event %i ms after its start is %s', (after, phase, countdown) => {
  const meeting = event('meeting');
  expect([eventPhase(meeting, noon + after), eventCountdown(meeting, noon + after)]).toEqual([
    phase,
    countdown,
  ]);
});

test('a meeting that runs over stays in the list while its call can be joined', () => {
  const shown = (minutes: number, live: boolean) => {
    const now = noon + minutes * MINUTE;
    return upcomingEvents([event('meeting', { live })], now).map((meeting) => eventCountdown(meeting, now));
  };
  expect([shown(75, true), shown(76, true), shown(61, false)]).toEqual([['Running over'], [], []]);
});

test.each([
  ['2026-05-12', '2026-05-12', 'Ended'],
  ['2026-05-12', '2026-05-13', 'Today'],
  ['2026-05-13', '2026-05-15', /^Until .*15/],
  ['2026-05-14', '2026-05-14', 'Starts tomorrow'],
  ['2026-05-19', '2026-05-19', 'Starts in 6d'],
  ['2026-05-20', '2026-05-20', /^Starts on .*20$/],
  ['2027-05-20', '2027-05-20', /^Starts on .*2027/],
])('the countdown of an all-day event from %s to %s goes by calendar days', (startDay, endDay, countdown) => {
  // All-day events have no usable times: those sent are in the time zone of whoever planned them.
  const days = event('days', { allDay: true, startDay, endDay, startsAt: 0, endsAt: 0 });
  expect(eventCountdown(days, noon)).toMatch(countdown);
});

test('a series is one row until it is unfolded, and an event moved on its own keeps its own row', () => {
  const ofSeries = { seriesId: 's' };
  const agenda = [
    event('a', ofSeries),
    event('alone'),
    event('b', ofSeries),
    event('moved', { ...ofSeries, detached: true }),
    event('c', ofSeries),
  ];
  const rows = (unfolded: string[]) =>
    foldAgenda(agenda, new Set(unfolded)).map(
      (row) => `${row.event.id}${row.hidden}${row.unfolded ? '!' : ''}`,
    );
  expect(rows([])).toEqual(['a2', 'alone0', 'moved0']);
  expect(rows(['s'])).toEqual(['a0!', 'alone0', 'b0', 'moved0', 'c0']);
});

test("answers to an event are counted, missing ones aren't", () => {
  const attendees = [
    { userId: 'ann', rsvp: 'yes' },
    { userId: 'me', rsvp: 'maybe' },
  ] as const;
  const asked = event('e', { attendees });
  expect([goingCount(asked), myRsvp(asked, 'me'), myRsvp(asked, 'ben'), myRsvp(asked, null)]).toEqual([
    1,
    'maybe',
    'pending',
    'pending',
  ]);
});
