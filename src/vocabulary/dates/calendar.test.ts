import { beforeAll, describe, expect, test } from 'vitest';
import {
  addMonthsClamped,
  calendarDayFromDayNumber,
  dayKey,
  dayNumber,
  daySpanKeys,
  isCalendarDay,
  monthGridDays,
  msUntilNextLocalMidnight,
  parseLocalDateTimeValue,
  toLocalDateTimeValue,
  weekdayOfDayNumber,
  weekStartDayNumber,
} from './calendar';
import {
  canonicalTimeZone,
  listTimeZones,
  parseZonedDateTimeValue,
  partsFormatter,
  timeZoneCacheSize,
  toZonedDateTimeValue,
  weeklyOccurrences,
  zonedDateParts,
  zonedWallClockToTs,
} from './zones';

// Clocks there go from 02:00 to 03:00 on 31 March 2024, and from 03:00 to 02:00 on 27 October.
const ZONE = 'Europe/Amsterdam';
beforeAll(() => {
  process.env.TZ = ZONE;
});
const local = (text: string) => new Date(text).getTime();

describe('calendar days', () => {
  test('count from 1970, a Thursday, in both directions', () => {
    expect([0, -1, -8].map(weekdayOfDayNumber)).toEqual([4, 3, 3]);
    expect(calendarDayFromDayNumber(dayNumber(2024, 13, 30))).toBe('2025-01-30');
    expect(calendarDayFromDayNumber(dayNumber(2023, 2, 30))).toBe('2023-03-02');
    const sunday = dayNumber(2024, 3, 10);
    expect(sunday - weekStartDayNumber(sunday)).toBe(6);
    expect(weekStartDayNumber(sunday, 0)).toBe(sunday);
  });

  test.each([
    ['2024-02-29', true],
    ['2023-02-29', false],
    ['1899-12-31', false],
    ['3000-01-01', false],
    ['2024-1-01', false],
    ['2024-01-01T10:00', false],
  ])('%s is a day: %s', (text, valid) => {
    expect(isCalendarDay(text)).toBe(valid);
  });
});

describe('local days', () => {
  test('months are clamped and keep the time of day', () => {
    expect(toLocalDateTimeValue(addMonthsClamped(local('2024-03-31T09:30'), -1))).toBe('2024-02-29T09:30');
    expect(toLocalDateTimeValue(addMonthsClamped(local('2024-01-31T02:30'), 3))).toBe('2024-04-30T02:30');
    expect(toLocalDateTimeValue(addMonthsClamped(local('2023-12-31T09:30'), 2))).toBe('2024-02-29T09:30');
  });

  test('a day with a clock change has its own length', () => {
    expect(msUntilNextLocalMidnight(local('2024-03-31T00:00'))).toBe(23 * 3_600_000);
    expect(msUntilNextLocalMidnight(local('2024-10-27T00:00'))).toBe(25 * 3_600_000);
  });

  test('a month page starts with the week of the 1st', () => {
    const march = monthGridDays(local('2024-03-31T23:00')).map(toLocalDateTimeValue);
    expect(march).toHaveLength(42);
    expect([march[0], march[34], march[35]]).toEqual([
      '2024-02-26T00:00',
      '2024-03-31T00:00',
      '2024-04-01T00:00',
    ]);
    expect(dayKey(monthGridDays(local('2024-04-10T12:00'))[0] ?? 0)).toBe('2024-04-01');
  });

  test('a span names the days it touches', () => {
    const start = local('2024-03-30T22:00');
    expect(daySpanKeys(start, start)).toEqual(['2024-03-30']);
    expect(daySpanKeys(start, local('2024-04-01T00:00'))).toEqual(['2024-03-30', '2024-03-31']);
    expect(daySpanKeys(start, start + 100 * 86_400_000)).toHaveLength(63);
  });

  test.each([
    [' 2024-05-01T10:20:59 ', Date.parse('2024-05-01T08:20:59Z')],
    ['2024-02-30T10:00', undefined],
    ['2024-05-01T24:00', undefined],
    ['2024-05-01T10:20:60', undefined],
    ['2024-03-31T02:30', undefined],
    ['0099-05-01T10:20', undefined],
  ])('reads the typed time "%s"', (text, ts) => {
    expect(parseLocalDateTimeValue(text)).toBe(ts);
  });
});

describe('zones', () => {
  test.each([
    ['an ordinary time', [2024, 7, 1, 600], ZONE, '2024-07-01T08:00:00Z'],
    ['the end of a gap', [2024, 3, 31, 150], ZONE, '2024-03-31T01:00:00Z'],
    ['the first of two', [2024, 10, 27, 150], ZONE, '2024-10-27T00:30:00Z'],
    ['the first of two, west of Greenwich', [2024, 11, 3, 90], 'America/New_York', '2024-11-03T05:30:00Z'],
    ['the later of two half an hour apart', [2024, 4, 7, 105], 'Australia/Lord_Howe', '2024-04-06T15:15:00Z'],
    [
      'the end of a gap that is no whole minutes long',
      [1972, 1, 7, 1],
      'Africa/Monrovia',
      '1972-01-07T00:45:30Z',
    ],
    ['a day that was skipped', [2011, 12, 30, 600], 'Pacific/Apia', '2011-12-30T10:00:00Z'],
  ] as const)('a wall clock gives %s', (_, [y, m, d, minute], zone, iso) => {
    expect(new Date(zonedWallClockToTs(y, m, d, minute, zone)).toISOString()).toBe(iso.replace('Z', '.000Z'));
  });

  test('typed times are refused inside a gap and lose their seconds', () => {
    expect(parseZonedDateTimeValue('2024-03-31T02:30', ZONE)).toBeUndefined();
    expect(parseZonedDateTimeValue('2024-02-30T12:00', ZONE)).toBeUndefined();
    const ts = parseZonedDateTimeValue('2024-01-31T23:05:59', 'Asia/Tokyo') ?? 0;
    expect(new Date(ts).toISOString()).toBe('2024-01-31T14:05:00.000Z');
    expect(toZonedDateTimeValue(ts, 'Asia/Tokyo')).toBe('2024-01-31T23:05');
    expect(zonedDateParts(ts, 'Asia/Tokyo').weekday).toBe(3);
  });

  test('a weekly rule follows the wall clock and the phase of its interval', () => {
    const rule = { daysMask: 0b10, startMinute: 540, zone: ZONE, firstDayKey: '20240401' };
    const at = (text: string) => Date.parse(text);
    const days = (found: number[]) => found.map((ts) => new Date(ts).toISOString().slice(5, 16));
    const from = at('2024-03-18T08:00:00Z');
    const to = at('2024-04-15T07:00:00Z');
    expect(days(weeklyOccurrences(rule, from, to))).toEqual([
      '03-18T08:00',
      '03-25T08:00',
      '04-01T07:00',
      '04-08T07:00',
      '04-15T07:00',
    ]);
    expect(days(weeklyOccurrences({ ...rule, intervalWeeks: 2 }, from, to - 1))).toEqual([
      '03-18T08:00',
      '04-01T07:00',
    ]);
    expect(weeklyOccurrences(rule, from, to, 2)).toHaveLength(2);
    expect(weeklyOccurrences({ ...rule, daysMask: 0 }, from, to)).toEqual([]);
    expect(weeklyOccurrences(rule, to, from)).toEqual([]);
  });

  test('the names of one zone share a converter, and unknown names are refused', () => {
    const shared = partsFormatter(ZONE);
    const size = timeZoneCacheSize();
    expect(partsFormatter('europe/amsterdam')).toBe(shared);
    expect(timeZoneCacheSize()).toBe(size);
    expect(canonicalTimeZone('Mars/Base')).toBeUndefined();
    expect(() => zonedDateParts(0, 'Mars/Base')).toThrow();
    const cities = ['Mars/Base', 'Asia/Kolkata', 'Asia/Calcutta', 'Europe/Kyiv', 'Asia/Ho_Chi_Minh'];
    expect(listTimeZones('Mars/Base')).toEqual(expect.arrayContaining(cities));
  });
});
