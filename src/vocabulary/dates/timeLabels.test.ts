import { beforeAll, expect, test } from 'vitest';
import { startOfDay } from './calendar';
import {
  calendarDayLabel,
  calendarRangeTitle,
  dayAndTimeRangeLabel,
  dayLabel,
  fullDate,
  monthYear,
  occurrenceRangeLabel,
  railTimeLabel,
  relativeRemaining,
  relativeSince,
  relativeUntil,
  seenTimeLabel,
  shortDate,
  timeElsewhereLabel,
  untilTimeLabel,
  weekdayLabels,
  weekdayShort,
  zonedOccurrenceRangeLabel,
} from './timeLabels';

beforeAll(() => {
  process.env.TZ = 'Europe/Amsterdam';
});
const at = (text: string) => new Date(text).getTime();
const MIN = 60_000;
const HOUR = 60 * MIN;

test('day dividers count calendar days, also across a clock change', () => {
  const label = (text: string) => dayLabel(at(text), startOfDay(at('2024-04-01T09:00')));
  expect(label('2024-04-02T09:00')).toBe('Today');
  expect(label('2024-04-01T00:00')).toBe('Today');
  expect(label('2024-03-31T00:00')).toBe('Yesterday');
  expect(label('2024-03-30T23:59')).toContain(
    new Intl.DateTimeFormat(undefined, { weekday: 'long' }).format(at('2024-03-30T12:00')),
  );
  expect(label('2024-03-20T12:00')).not.toContain('2024');
  expect(label('2023-12-31T12:00')).toContain('2023');
});

test('the nearer a time is to now, the shorter its label', () => {
  const now = at('2024-04-03T00:05');
  const wed = at('2024-03-27T12:00');
  const thu = at('2024-03-28T12:00');
  expect([railTimeLabel(at('2024-04-03T00:01'), now), railTimeLabel(at('2024-04-03T23:00'), now)]).toEqual([
    '00:01',
    '23:00',
  ]);
  expect([railTimeLabel(thu, now), railTimeLabel(wed, now)]).toEqual([weekdayShort(thu), shortDate(wed)]);
  expect(seenTimeLabel(at('2024-04-02T23:59'), now)).toBe('yesterday 23:59');
  expect(seenTimeLabel(thu, now)).toBe(`${weekdayShort(thu)} 12:00`);
  expect(seenTimeLabel(wed, now)).toBe(shortDate(wed));
  expect(seenTimeLabel(at('2023-03-27T12:00'), now)).toBe(fullDate(at('2023-03-27T12:00')));
  expect(untilTimeLabel(at('2024-04-02T10:00'), now)).toBe('10:00');
  expect(untilTimeLabel(at('2024-04-04T23:59'), now)).toBe('tomorrow 23:59');
  expect(untilTimeLabel(at('2024-04-09T10:00'), now)).toBe(`${weekdayShort(at('2024-04-09T10:00'))} 10:00`);
  expect(untilTimeLabel(at('2024-04-10T10:00'), now)).toBe(shortDate(at('2024-04-10T10:00')));
});

test('relative times', () => {
  const now = at('2024-05-10T23:30');
  const since = (ms: number) => relativeSince('Seen', now - ms, now);
  expect([-HOUR, 59_000, 90_000, 24 * HOUR - MIN, 47 * HOUR, 48 * HOUR].map(since)).toEqual([
    'Seen just now',
    'Seen just now',
    'Seen 1m ago',
    'Seen 23h ago',
    'Seen yesterday',
    'Seen 2d ago',
  ]);
  expect(relativeSince('Seen', at('2024-05-08T10:00'), at('2024-05-10T09:00'))).toBe('Seen 2d ago');
  expect(since(168 * HOUR)).toBe(`Seen on ${shortDate(now - 168 * HOUR)}`);

  const until = (text: string) => relativeUntil('Starts', at(text), now);
  expect(until('2024-05-10T20:00')).toBe('Starts now');
  expect(until('2024-05-11T00:10')).toBe('Starts in 40m');
  expect(until('2024-05-11T00:45')).toBe('Starts tomorrow');
  expect(until('2024-05-12T00:45')).toBe('Starts in 2d');
  expect(until('2024-05-17T00:45')).toBe(`Starts on ${shortDate(at('2024-05-17T00:45'))}`);

  const left = (ms: number, units?: 'long') => relativeRemaining('Ends', now + ms, now, units);
  expect([left(MIN, 'long'), left(48 * HOUR - MIN, 'long'), left(48 * HOUR, 'long')]).toEqual([
    'Ends in 1 minute',
    'Ends in 47 hours',
    'Ends in 2 days',
  ]);
  expect([left(0), left(90 * MIN), left(72 * HOUR)]).toEqual(['Ends now', 'Ends in 1h', 'Ends in 3d']);
});

test('ranges name the second date only when it differs', () => {
  const start = at('2024-05-10T22:00');
  const day = `${weekdayShort(start)} ${shortDate(start)}`;
  expect(occurrenceRangeLabel(start, start + HOUR)).toBe(`${day} · 22:00 – 23:00`);
  expect(occurrenceRangeLabel(start, start + 3 * HOUR)).toBe(
    `${day} · 22:00 – ${shortDate(start + 3 * HOUR)} 01:00`,
  );
  const saturday = weekdayLabels(0)[6];
  expect(zonedOccurrenceRangeLabel(start, start + HOUR, 'Asia/Tokyo')).toBe(
    `${saturday} 11 May · 05:00 – 06:00`,
  );
  expect(zonedOccurrenceRangeLabel(start, start + 20 * HOUR, 'Asia/Tokyo')).toBe(
    `${saturday} 11 May · 05:00 – 12 May 01:00`,
  );
  const friday = calendarDayLabel('2024-05-10');
  expect(dayAndTimeRangeLabel(start, start + HOUR)).toBe(`${friday}, 22:00 – 23:00`);
  expect(dayAndTimeRangeLabel(start, start + 3 * HOUR)).toBe(
    `${friday}, 22:00 – ${calendarDayLabel('2024-05-11')}, 01:00`,
  );
  expect(calendarRangeTitle(start, start + HOUR)).toBe(monthYear(start));
  expect(calendarRangeTitle(at('2023-12-25T00:00'), start)).toMatch(/2023 – .*2024$/);
});

test.each([
  ['America/New_York', '16:00 in New York'],
  ['Asia/Tokyo', /^\S+ 05:00 in Tokyo$/],
  ['Europe/Berlin', undefined],
  ['Nowhere/At_all', undefined],
])('22:00 in Amsterdam, told in %s', (zone, told) => {
  const label = timeElsewhereLabel(at('2024-05-10T22:00'), zone);
  if (told instanceof RegExp) expect(label).toMatch(told);
  else expect(label).toBe(told);
});

test('labels of calendar days are the same in every zone', () => {
  process.env.TZ = 'Pacific/Honolulu';
  expect(calendarDayLabel('2024-12-31')).toMatch(/31/);
  expect(calendarDayLabel('2024-12-31')).not.toContain('2024');
  expect(calendarDayLabel('2024-12-31', '2025-01-01')).toContain('2024');
  process.env.TZ = 'Europe/Amsterdam';
});
