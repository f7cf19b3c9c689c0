import { expect, test } from 'vitest';
import type { CommunityEvent } from '../../vocabulary/communities';
import { weekdayLabels } from '../../vocabulary/timeLabels';
import { eventCountdown, eventPhase, foldAgenda, goingCount, myRsvp } from './eventRules';
import { isEditableSeries, isUsableRepeatRule, repeatDayOptions, repeatRuleLabel } from './repeatRules';
import { voiceNames, voiceTalkingLine } from './voiceLines';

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

test.each([
  ['2026-05-12', '2026-05-12', 'Ended'],
  ['2026-05-12', '2026-05-13', 'Today'],
  ['2026-05-13', '2026-05-15', /^Until .*15/],
  ['2026-05-14', '2026-05-14', 'Starts tomorrow'],
  ['2026-05-19', '2026-05-19', 'Starts in 6d'],
  ['2026-05-20', '2026-05-20', /^Starts on .*20$/],
  ['2027-05-20', '2027-05-20', /^Starts on .*2027/],
])('an event of whole days, %s to %s, counts by the calendar', (startDay, endDay, countdown) => {
  // The times of such an event belong to the zone of whoever planned it.
  const days = event('days', { allDay: true, startDay, endDay, startsAt: 0, endsAt: 0 });
  expect(eventCountdown(days, noon)).toMatch(countdown);
});

test('a series is one row until it is unfolded; what was moved on its own stands apart', () => {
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

test('answers are counted, and silence is no answer', () => {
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

const repeat = {
  freq: 'weekly',
  daysOfWeek: 0b1010,
  startMinute: 600,
  durationSec: 60,
  zone: 'UTC',
} as const;
const [mon, , wed] = weekdayLabels(1);

test.each([
  [repeat, `Repeats weekly on ${mon}, ${wed}`],
  [{ ...repeat, freq: 'every-n-weeks' }, `Repeats weekly on ${mon}, ${wed}`],
  [{ ...repeat, freq: 'every-n-weeks', intervalWeeks: 3 }, `Repeats every 3 weeks on ${mon}, ${wed}`],
  [{ ...repeat, intervalWeeks: 2 }, undefined],
  [{ ...repeat, freq: 'monthly' }, undefined],
  [{ ...repeat, daysOfWeek: 0 }, undefined],
  [undefined, undefined],
])('the rule %j reads %s', (rule, label) => {
  expect(repeatRuleLabel(rule)).toBe(label);
});

test('a rule is edited only where it is understood whole', () => {
  expect(repeatDayOptions(0)[0]).toMatchObject({ weekday: 0, bit: 1 });
  expect(repeatDayOptions().at(-1)).toMatchObject({ weekday: 0, bit: 1 });
  const spoilt = [
    { startMinute: 1440 },
    { durationSec: 0 },
    { zone: '' },
    { freq: 'daily' },
    { daysOfWeek: 128 },
  ];
  expect(isUsableRepeatRule(repeat)).toBe(true);
  expect(spoilt.filter((fault) => isUsableRepeatRule({ ...repeat, ...fault }))).toEqual([]);
  expect(isEditableSeries(event('e', { seriesId: 's', repeat }))).toBe(true);
  expect(isEditableSeries(event('e', { repeat }))).toBe(false);
});

test.each([
  [[], 0, 'Nobody is in the call yet.'],
  [[], 1, '1 person is in the call.'],
  [[], 3, '3 people are in the call.'],
  [['Ann'], 0, 'Ann is in the call.'],
  [['Ann', 'Ben'], 0, 'Ann and Ben are in the call.'],
  [['Ann'], 2, 'Ann and 2 others are in the call.'],
  [['Ann', 'Ben', 'Cat'], 0, 'Ann, Ben and 1 other are in the call.'],
])('%j and %i more: %s', (names, unnamed, line) => {
  expect(voiceTalkingLine(names, unnamed)).toBe(line);
});

test('whoever is missing from the roster is only counted', () => {
  const roster = new Map([['ann', { displayName: 'Ann' }]]);
  expect(voiceNames(['x', 'ann'], roster)).toEqual({ names: ['Ann'], unnamed: 1 });
  expect(voiceNames(['ann'], undefined)).toEqual({ names: [], unnamed: 1 });
});
