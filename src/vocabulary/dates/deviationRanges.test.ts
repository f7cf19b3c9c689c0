import { expect, test } from 'vitest';
import { calendarDayFromDayNumber, dayNumber } from './calendar';
import { foldRecentCorrections, mergeDeviationRanges, rangeContaining } from './deviationRanges';

const march = (n: number) => calendarDayFromDayNumber(dayNumber(2024, 3, n));
const range = (from: number, to: number, ...days: number[]) => ({
  fromDay: march(from),
  toDay: march(to),
  deviations: days.map((day) => ({ dayKey: march(day) })),
  corrections: [],
});
const spans = (ranges: readonly { fromDay: string; toDay: string }[]) =>
  ranges.map((r) => `${r.fromDay.slice(5)}..${r.toDay.slice(5)}`);

test('ranges that meet are merged; a day between keeps them apart', () => {
  expect(spans(mergeDeviationRanges([range(1, 10)], range(11, 20)))).toEqual(['03-01..03-20']);
  expect(spans(mergeDeviationRanges([range(1, 10)], range(12, 20)))).toEqual([
    '03-01..03-10',
    '03-12..03-20',
  ]);
  const held = [range(1, 5), range(30, 31), range(10, 15)];
  expect(spans(mergeDeviationRanges(held, range(6, 9)))).toEqual(['03-30..03-31', '03-01..03-15']);
});

test('within its days, a newer range replaces the kept records', () => {
  const [merged] = mergeDeviationRanges([range(1, 10, 2, 6, 7)], range(5, 12, 11, 7));
  expect(merged?.deviations.map((d) => d.dayKey)).toEqual([march(2), march(7), march(11)]);
});

test('a ninth range drops the first of the shortest ones', () => {
  const held = [4, 2, 3, 2, 4, 4, 4, 4].map((span, i) => range(i * 10, i * 10 + span));
  const next = mergeDeviationRanges(held, range(100, 100));
  expect(next).toEqual([...held.filter((_, i) => i !== 1), range(100, 100)]);
  expect(rangeContaining(next, march(4))).toBe(held[0]);
  expect(rangeContaining(next, march(5))).toBeUndefined();
});

test('recent corrections are collected once, newest first', () => {
  const correction = (correctedAt: number) => ({ dayKey: march(1), correctedAt, correctedBy: 'u' });
  const list = [correction(50), correction(30)];
  expect(foldRecentCorrections(undefined, list, 9, 0)).toBeUndefined();
  expect(foldRecentCorrections(list, [correction(30), correction(5)], 9, 10)).toBe(list);
  expect(
    foldRecentCorrections(list, [correction(40), correction(60)], 3, 10)?.map((c) => c.correctedAt),
  ).toEqual([60, 50, 40]);
});
