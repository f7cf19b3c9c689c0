import { expect, test } from 'vitest';
import { hours, workweek } from '../doubles/hours';
import { currentAbsenceSpan, departmentCoverage, nextAbsenceFlip } from './absences';
import {
  approxLeaveDays,
  formatApproxDays,
  pendingLeaveMinutes,
  suggestedStatutoryMinutes,
} from './leaveBalance';
import {
  isLeaveYear,
  leaveEarliestDay,
  leaveRequestSize,
  leaveSpanDays,
  leaveSpanPresets,
  leaveWindow,
  priceLeave,
} from './leaveDays';

test('in January leave reaches back into December, and never further than the year otherwise', () => {
  expect(['2026-01-15', '2026-02-01'].map(leaveEarliestDay)).toEqual(['2025-12-01', '2026-01-01']);
  expect(leaveWindow('2026-12-31', 90).latestDay).toBe('2027-03-31');
  expect(['2000', '2200', '1999', '226', 2026].map(isLeaveYear)).toEqual([true, true, false, false, false]);
});

test('the halves of a day hold equal working time', () => {
  const [morning, afternoon] = [
    { startMinute: 540, endMinute: 810 },
    { startMinute: 810, endMinute: 1050 },
  ];
  expect(leaveSpanPresets(hours('9-12 12:30-17:30'))).toEqual({ morning, afternoon });
  expect([leaveSpanPresets([]), leaveSpanPresets(hours('9-9:01'))]).toEqual([null, null]);
});

test('leave costs the hours that are worked', () => {
  const price = (text: string, span?: { startMinute: number; endMinute: number }) => {
    const priced = priceLeave(['2026-03-05'], () => hours(text), span);
    return (
      priced.unpriceable ?? [
        priced.minutes,
        leaveRequestSize({ days: priced.days, ...(span ? { span } : {}) }),
      ]
    );
  };
  expect(price('9-17')).toEqual([480, '1 day']);
  expect(price('9-17', { startMinute: 780, endMinute: 1020 })).toEqual([240, 'part of a day']);
  expect(price('9-17', { startMinute: 480, endMinute: 1080 })).toEqual([480, '1 day']);
  const gap = priceLeave(['2026-03-05', '2026-03-06', '2026-03-07'], (day) =>
    day === '2026-03-06' ? null : [],
  );
  expect(gap).toEqual({ unpriceable: '2026-03-06' });
  // The days on which the clocks change count like any other.
  expect(leaveSpanDays('2026-03-28', '2026-03-30', 92)).toEqual(['2026-03-28', '2026-03-29', '2026-03-30']);
  expect(leaveSpanDays('2026-12-31', '2027-01-01', 92)).toEqual(['2026-12-31', '2027-01-01']);
  expect([
    leaveSpanDays('2026-01-01', '2026-04-02', 92)?.length,
    leaveSpanDays('2026-01-01', '2026-04-03', 92),
  ]).toEqual([92, null]);
});

test.each([
  ['2026', [['2025-01-01', 2400]], 9600],
  ['2026', [['2026-07-01', 2400]], 4845],
  ['2028', [['2028-07-01', 2400]], 4830],
  [
    '2026',
    [
      ['2026-01-01', 600],
      ['2026-01-01', 2400],
    ],
    9600,
  ],
  ['2026', [['2027-01-01', 2400]], null],
] as [string, [string, number][], number | null][])(
  'statutory leave of %s under %j',
  (year, periods, minutes) => {
    const contracts = periods.map(([effectiveFrom, weeklyMinutes]) => ({ effectiveFrom, weeklyMinutes }));
    expect(suggestedStatutoryMinutes(contracts, year)).toBe(minutes);
  },
);

test('minutes of leave are shown as days', () => {
  expect([1.04, 1.25, -1.25, -0.04, 2].map(formatApproxDays)).toEqual([
    '≈ 1 day',
    '≈ 1.3 days',
    '≈ −1.2 days',
    '≈ 0 days',
    '≈ 2 days',
  ]);
  expect([approxLeaveDays(720, workweek()), approxLeaveDays(720, workweek(''))]).toEqual([1.5, null]);
  const waiting = { state: 'pending', typeId: 'constructor', minutes: 60 };
  expect(pendingLeaveMinutes([waiting, { ...waiting, state: 'approved' }], () => undefined)).toBe(60);
});

test('the first day on which most of a department is away', () => {
  const away = (userId: string, fromDay: number, toDay: number) => ({
    userId,
    fromDay: `2026-03-0${fromDay}`,
    toDay: `2026-03-0${toDay}`,
  });
  const worst = (...out: ReturnType<typeof away>[]) =>
    departmentCoverage({
      ...away('me', 1, 5),
      subjectId: 'me',
      departmentOf: (id) => (id === 'cook' ? 'Kitchen' : 'Ops'),
      members: ['me', 'a', 'b', 'c', 'cook'],
      out,
    });
  const found = { department: 'Ops', size: 4, outWithThis: 3 };
  expect(worst(away('a', 1, 3), away('b', 3, 3))).toEqual({ ...found, day: '2026-03-03' });
  expect(worst(away('a', 1, 3), away('b', 1, 1), away('a', 1, 1))).toEqual({ ...found, day: '2026-03-01' });
  expect([worst(), worst(away('me', 1, 5)), worst(away('cook', 1, 5))]).toEqual([null, null, null]);
});

test('absences that meet are one', () => {
  const span = (from: string, to: string) => ({ fromDay: `2026-03-${from}`, toDay: `2026-03-${to}` });
  const spans = [span('06', '08'), span('10', '12'), span('01', '05')];
  expect(currentAbsenceSpan(spans, '2026-03-07')).toEqual(span('01', '08'));
  expect(currentAbsenceSpan(spans, '2026-03-09')).toEqual(span('10', '12'));
  expect(currentAbsenceSpan([...spans, span('30', 'xx')], '2026-03-13')).toBeNull();
  const timed = { startsAt: 10, endsAt: 20, lastDay: '2026-03-01' };
  expect([5, 10, 20].map((now) => nextAbsenceFlip(timed, now))).toEqual([10, 20, null]);
});
