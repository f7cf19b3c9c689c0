import { describe, expect, test } from 'vitest';
import { changed, hours, workweek } from '../doubles/hours';
import { parseDayBlocks, parseWeekBlocks } from './blockReaders';
import { overlongDay, restViolations } from './dailyRest';
import {
  dayMidpointMinute,
  extendDayBlocks,
  mergeDayBlocks,
  sameWorkingTime,
  subtractDayBlocks,
  trimDayBlocks,
  validateDayBlocks,
} from './dayBlocks';
import { formatMinutes, minutesToHhmm, parseHhmm, signedMinutes } from './durations';
import { effectiveDayBlocks, scheduleForDay, scheduleZone, workClock } from './schedules';

describe('blocks of a day', () => {
  test.each([
    ['13-14 9-13', '9-14'],
    ['9-12 10-11', '9-12'],
    ['9-9 10-11', '10-11'],
    ['13-14 9-12', '9-12 13-14'],
  ])('%s is %s merged', (blocks, merged) => {
    expect(mergeDayBlocks(hours(blocks))).toEqual(hours(merged));
    expect(sameWorkingTime(hours(blocks), hours(merged))).toBe(true);
  });

  test.each([
    ['9-17', '12-13', '9-12 13-17'],
    ['9-17', '17-18', '9-17'],
    ['9-12 13-17', '11-14 16-18', '9-11 14-16'],
  ])('%s without %s leaves %s', (blocks, away, left) => {
    expect(subtractDayBlocks(hours(blocks), hours(away))).toEqual(hours(left));
  });

  test('a day is made shorter and longer at either side, within the day', () => {
    const day = hours('9-12 13-17');
    expect(trimDayBlocks(day, 60, 'end')).toEqual(hours('9-12 13-16'));
    expect(trimDayBlocks(day, 300, 'start')).toEqual(hours('15-17'));
    expect(trimDayBlocks(day, 600, 'end')).toEqual([]);
    expect(extendDayBlocks(day, 60, 'start')).toEqual(hours('8-12 13-17'));
    const outOfRoom = [
      extendDayBlocks(hours('16-24'), 30, 'end'),
      extendDayBlocks(hours('0:15-8'), 30, 'start'),
    ];
    expect([...outOfRoom, extendDayBlocks([], 30, 'end')]).toEqual([null, null, null]);
  });

  test.each([
    ['8-9 10-11', 540],
    ['9-12 13-17', 13.5 * 60],
    ['', null],
  ])('half of %s is done at minute %s', (blocks, minute) => {
    expect(dayMidpointMinute(hours(blocks))).toBe(minute);
  });

  test.each([
    ['13-14 9-10', 'a day: two time blocks overlap.'],
    ['9-12 12-13', null],
    ['22-25', 'a day: a time block cannot run past midnight — split it across the two days.'],
  ])('%s is checked', (blocks, refusal) => {
    expect(validateDayBlocks(hours(blocks))).toBe(refusal);
  });
});

test('durations and clock times', () => {
  expect([0, 59.5, -0.5, 450, -90].map(formatMinutes)).toEqual(['0m', '1h', '0m', '7h 30m', '1h 30m']);
  expect([60, -30, 0].map(signedMinutes)).toEqual(['+1h', '−30m', '0m']);
  expect([1500, -5, 425].map(minutesToHhmm)).toEqual(['24:00', '00:00', '07:05']);
  expect([' 9:30 ', '24:00', '24:30', '9:5', '12:60'].map(parseHhmm)).toEqual([570, 1440, null, null, null]);
});

test('a changed day, even a day off, overrides the schedule in force', () => {
  const schedules = [
    workweek('9-17', { effectiveFrom: '2026-02-01' }),
    workweek('8-12', { effectiveFrom: '2026-03-01' }),
  ];
  const on = (dayKey: string) =>
    effectiveDayBlocks({ dayKey, schedules, deviations: new Map([['2026-03-03', []]]) });
  expect(['2026-02-27', '2026-03-02', '2026-03-03'].map(on)).toEqual([hours('9-17'), hours('8-12'), []]);
  expect([on('2026-01-30'), on('2026-02-30'), scheduleForDay(schedules, '2026-01-31')]).toEqual([
    null,
    null,
    null,
  ]);
  // A version whose hours can't be read has none, rather than those of the version before it.
  const unread = [...schedules, workweek('', { effectiveFrom: '2026-04-01', blocks: [] })];
  expect(effectiveDayBlocks({ dayKey: '2026-04-02', schedules: unread })).toBeNull();
});

test('a member’s day follows the time zone of the schedule in force', () => {
  const schedules = [
    workweek('9-17', { effectiveFrom: '2026-03-01', zone: 'Europe/Amsterdam' }),
    workweek('9-17', { effectiveFrom: '2027-01-01', zone: 'Pacific/Auckland' }),
  ];
  const at = (now: number) => workClock(scheduleZone(schedules, now), now);
  // The clocks go forward from two to three that night.
  expect(at(Date.UTC(2026, 2, 29, 1, 30))).toEqual({ today: '2026-03-29', nowMinute: 210 });
  expect(at(Date.UTC(2026, 11, 31, 23, 30))).toEqual({ today: '2027-01-01', nowMinute: 30 });
  expect(at(Date.UTC(2027, 0, 1, 12))).toEqual({ today: '2027-01-02', nowMinute: 60 });
  expect(at(Date.UTC(2026, 0, 1, 23, 30)).today).toBe('2026-01-02');
  expect(scheduleZone([workweek('9-17', { zone: 'Nowhere' })], 0)).toBeUndefined();
});

test('blocks are read from values and from JSON; an unreadable one is dropped from a day, but spoils a week', () => {
  const [block] = hours('9-17');
  const odd = { startMinute: '9', minutes: 1 };
  expect(parseDayBlocks(JSON.stringify([block, odd, null, 7]))).toEqual([block]);
  expect([parseDayBlocks('soon'), parseDayBlocks({})]).toEqual([[], []]);
  const week = (day: unknown) => parseWeekBlocks(JSON.stringify([[], [], [], [], [], [], day]));
  expect([week([block])?.[6], week([odd]), parseWeekBlocks([[]])]).toEqual([[block], null, null]);
});

test('only days made longer count as too long, and going back to the normal week is free', () => {
  const on = (from: string, to: string) => [changed('2026-03-04', from, to)];
  expect(overlongDay(on('8-21', '8-20:30'))).toBeNull();
  expect(overlongDay(on('9-17', '8-20'))).toBeNull();
  expect(overlongDay(on('9-17', '8-20:15'))).toBe('2026-03-04');
  expect(overlongDay(on('9-17', '8-20:15'), '2026-03-05')).toBeNull();
  expect(overlongDay([{ ...changed('2026-03-04', '8-20', '8-21'), revert: true }])).toBeNull();
});

test('too little rest brings a warning only if the change causes it', () => {
  const rest = (from: string, to: string, tuesday: string) =>
    restViolations([changed('2026-03-02', from, to)], (day) => hours(day === '2026-03-03' ? tuesday : ''));
  const short = { fromDay: '2026-03-02', toDay: '2026-03-03', restMinutes: 480 };
  expect(rest('9-17', '15-23', '7-15')).toEqual([short]);
  expect(rest('9-23:30', '9-23', '7-15')).toEqual([]);
  expect(rest('9-17', '9-20', '7-15')).toEqual([]);
  // A night shift goes on after midnight.
  expect(rest('', '22-24', '0-6')).toEqual([]);
});
