import { expect, test } from 'vitest';
import { hours, workweek } from '../doubles/hours';
import { companyRuleDay, nthWeekdayOfMonth, recurrenceRefusal, templateRuleOccurs } from './holidayRules';
import { holidayDayBlocks, holidayLookupOf, holidayNameForDay } from './holidays';

test.each([
  [2024, 5, 1, -1, '2024-05-27'],
  [2025, 9, 1, 1, '2025-09-01'],
  [2024, 11, 4, 4, '2024-11-28'],
  [2026, 12, 5, -1, '2026-12-25'],
  [2024, 2, 4, 5, '2024-02-29'],
  [2025, 2, 4, 5, null],
])('nth weekday of a month: %i-%i, weekday %i, number %i', (year, month, weekday, n, day) => {
  expect(nthWeekdayOfMonth(year, month, weekday, n)).toBe(day);
});

test('holidays recur in the years of their rule, and impossible rules are refused', () => {
  const leapDay = { kind: 'fixed', month: 2, day: 29 } as const;
  expect([
    recurrenceRefusal(leapDay, 'company'),
    companyRuleDay(leapDay, 2024),
    companyRuleDay(leapDay, 2025),
  ]).toEqual([undefined, '2024-02-29', null]);
  const fourth = { kind: 'everyN', n: 4, fromYear: 2020 } as const;
  expect([2016, 2020, 2022, 2024].map((year) => templateRuleOccurs(fourth, year))).toEqual([
    false,
    true,
    false,
    true,
  ]);
  expect(recurrenceRefusal({ ...fourth, n: 1 }, 'template')).toBe('"Every N years" takes 2 to 50.');
  expect(recurrenceRefusal(fourth, 'company')).toMatch('A company day');
  expect(recurrenceRefusal({ kind: 'fixed', month: 4, day: 31 }, 'company')).toBe(
    'That is not a valid date.',
  );
});

test('a holiday is free, unless the day itself was changed', () => {
  const day = (name: string, removed = false) => ({ calendarId: 'nl', dayKey: '2026-04-27', name, removed });
  const holidays = holidayLookupOf([day('King’s Day'), day('Gone', true)]);
  const member = { dayKey: '2026-04-27', schedules: [workweek()], defaultCalendarId: 'nl', holidays };
  expect([holidayNameForDay(member), holidayDayBlocks(member)]).toEqual(['King’s Day', []]);
  const deviations = new Map([['2026-04-27', hours('9-12')]]);
  expect(holidayDayBlocks({ ...member, deviations })).toEqual(hours('9-12'));
  expect(holidayDayBlocks({ ...member, defaultCalendarId: null })).toEqual(hours('9-17'));
  expect(holidayDayBlocks({ ...member, schedules: [workweek('9-17', { holidayCalendarId: 'de' })] })).toEqual(
    hours('9-17'),
  );
  expect([
    holidayDayBlocks({ ...member, schedules: [] }),
    holidayNameForDay({ ...member, schedules: [] }),
  ]).toEqual([null, null]);
});
