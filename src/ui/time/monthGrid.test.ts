import { expect, test } from 'vitest';
import { chosenByTap, firstMonth, monthWeeks, shiftMonth } from './monthGrid';

test('a month shows six weeks from Monday on, whatever its first day', () => {
  const ends = (month: string) => {
    const days = monthWeeks(month).flat();
    return [days.length, days[0], days.at(-1)];
  };
  expect(ends('2026-06')).toEqual([42, '2026-06-01', '2026-07-12']);
  expect(ends('2026-03')).toEqual([42, '2026-02-23', '2026-04-05']);
  expect(ends('2027-02')).toEqual([42, '2027-02-01', '2027-03-14']);
  expect([shiftMonth('2026-01', -1), shiftMonth('2026-12', 1)]).toEqual(['2025-12', '2027-01']);
});

test('the calendar opens on the chosen day, else on today or the first day that can be chosen', () => {
  expect(firstMonth('', '2026-03-10', '2026-04-01')).toBe('2026-04');
  expect(firstMonth('', '2026-03-10', '2026-01-01')).toBe('2026-03');
  expect(firstMonth('2026-08-01', '2026-03-10', '2026-01-01')).toBe('2026-08');
});

test('a second tap ends the range of days, and any other starts a new one', () => {
  const tap = (day: string, from: string, to: string, single = false) =>
    chosenByTap(day, { from, to, single });
  expect(tap('2026-04-02', '2026-03-10', '2026-03-10')).toEqual(['2026-03-10', '2026-04-02']);
  expect(tap('2026-03-09', '2026-03-10', '2026-03-10')).toEqual(['2026-03-09', '2026-03-09']);
  expect(tap('2026-03-12', '2026-03-10', '2026-03-11')).toEqual(['2026-03-12', '2026-03-12']);
  expect(tap('2026-03-12', '2026-03-10', '2026-03-10', true)).toEqual(['2026-03-12', '2026-03-12']);
  expect(tap('2026-03-12', '', '')).toEqual(['2026-03-12', '2026-03-12']);
});
