import { expect, test } from 'vitest';
import { changed, hours, workweek } from '../doubles/hours';
import type { DayChange } from '../records';
import { hoursEditWindow, hoursTallyText, makeUpSlots, nextBlockSeed, startDayWhy } from './hoursEditorRules';
import {
  changeSummary,
  netMinutesOf,
  staleDayKeys,
  validateDayChanges,
  validateNeutral,
} from './scheduleChange';
import { effectiveDayBlocks } from './schedules';

const schedules = [workweek()];
const effectiveFor = (dayKey: string) => effectiveDayBlocks({ dayKey, schedules });
const monday = changed('2026-03-02', '9-17', '9-16');

test.each([
  [[], 'A schedule change has to touch at least one day.'],
  [Array<DayChange>(15).fill(monday), 'A schedule change can cover at most 14 days.'],
  [[changed('2026-02-30', '', '')], 'That is not a valid date.'],
  [[monday, monday], 'That change lists the same day twice.'],
  [
    [changed('2026-03-04', '', '1-2 3-4 5-6 7-8 9-10 11-12 13-14')],
    '2026-03-04: at most 6 time blocks in a day.',
  ],
  [[monday], null],
])('changes %# are checked', (changes, refusal) => {
  expect(validateDayChanges(changes)).toBe(refusal);
});

test('every hour taken off one day has to land on another', () => {
  const tally = (changes: DayChange[]) =>
    hoursTallyText({ hasRealChange: true, net: netMinutesOf(changes), ...changeSummary(changes) });
  const half = [monday, changed('2026-03-03', '9-17', '9-17:30')];
  expect([tally(half), validateNeutral(half)]).toEqual([
    '30m still to place.',
    expect.stringMatching('30m unplaced'),
  ]);
  const whole = [monday, changed('2026-03-03', '9-17', '9-18')];
  expect([tally(whole), validateNeutral(whole)]).toEqual(['Balanced — 1h moved across 2 days.', null]);
  expect(tally([changed('2026-03-03', '9-17', '8-16')])).toBe('The same hours, placed differently.');
  expect(staleDayKeys([changed('2026-03-02', '8-16', ''), ...whole.slice(1)], effectiveFor)).toEqual([
    '2026-03-02',
  ]);
});

test('the editor reaches from this Monday to the horizon, also over New Year', () => {
  expect(hoursEditWindow('2026-03-04')).toEqual({ firstDay: '2026-03-02', lastDay: '2026-06-02' });
  expect(hoursEditWindow('2026-03-04', 730).lastDay).toBe('2027-04-05');
  expect(hoursEditWindow('2027-01-01', 7)).toEqual({ firstDay: '2026-12-28', lastDay: '2027-01-08' });
  const why = (startDay: string, hoursReady = true) =>
    startDayWhy({
      startDay,
      firstDay: '2026-03-02',
      lastDay: '2026-06-02',
      hoursReady,
      effectiveFor: () => null,
    });
  expect([why('2026-03-01'), why('2026-06-03'), why('2026-03-05'), why('2026-03-05', false)]).toEqual([
    expect.stringMatching('before this week'),
    expect.stringMatching('further ahead'),
    'You have no working schedule on that day.',
    null,
  ]);
});

test('hours are made up on the next days that can take them', () => {
  const slots = (fields: Partial<Parameters<typeof makeUpSlots>[0]> = {}) =>
    makeUpSlots({
      anchorDay: '2026-03-06',
      owed: 60,
      today: '2026-03-06',
      lastDay: '2026-06-01',
      editedDays: new Set(),
      effectiveFor,
      rulesFor: () => null,
      ...fields,
    });
  const longer = (...days: string[]) => days.map((dayKey) => ({ dayKey, blocks: hours('9-18') }));
  expect(slots()).toEqual(longer('2026-03-09', '2026-03-10'));
  expect(slots({ editedDays: new Set(['2026-03-09']), lastDay: '2026-03-10' })).toEqual(longer('2026-03-10'));
  const longMonday = (day: string) => (day === '2026-03-09' ? hours('7-18:30') : effectiveFor(day));
  expect(slots({ effectiveFor: longMonday })).toEqual(longer('2026-03-10', '2026-03-11'));
  expect([slots({ owed: 0 }), slots({ anchorDay: null })]).toEqual([[], []]);
  expect([nextBlockSeed(hours('9-23:30')), nextBlockSeed([])]).toEqual([...hours('23-24'), ...hours('9-17')]);
});
