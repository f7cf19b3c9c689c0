import { expect, test } from 'vitest';
import { normalizeWorkPattern, sameWorkPattern, workPatternRefusal } from './usualWeek';
import {
  applyWorkLocationToDay,
  EMPTY_WORK_DAY,
  replaceWorkLocationRange,
  type WorkDay,
  type WorkLocation,
  type WorkLocationPart,
  type WorkPatternEntry,
  withoutDeadOffices,
  workLocationOn,
  workLocationSpans,
  workLocationWindow,
} from './workDays';
import { normalizeWorkLimit, workLimitIssues, workLimitSummary, workPatternChangeIssues } from './workLimit';
import { placeTimeIfDifferent, workLocationRefusal } from './workPlaces';

const home: WorkLocation = { kind: 'home' };
const office: WorkLocation = { kind: 'office' };
const hq: WorkLocation = { kind: 'office', officeId: 'hq' };
const whole = (day: WorkLocation): WorkDay => ({ day, am: null, pm: null });
const span = (from: number, to: number, location: WorkLocation = home, part: WorkLocationPart = 'day') => ({
  fromDay: `2026-03-${String(from).padStart(2, '0')}`,
  toDay: `2026-03-${String(to).padStart(2, '0')}`,
  part,
  location,
});

test('marking half a day splits it, and equal halves become a whole day again', () => {
  const split = applyWorkLocationToDay(whole(home), 'am', hq);
  expect(split).toEqual({ day: null, am: hq, pm: home });
  expect(applyWorkLocationToDay(split, 'pm', hq)).toEqual(whole(hq));
  expect(applyWorkLocationToDay(whole(hq), 'pm', null)).toEqual({ day: null, am: hq, pm: null });
  expect(applyWorkLocationToDay(EMPTY_WORK_DAY, 'am', null)).toEqual(EMPTY_WORK_DAY);
  const mondays: WorkPatternEntry[] = [{ weekday: 1, part: 'day', location: hq }];
  expect(workLocationOn([span(2, 2, home, 'am')], '2026-03-02', mondays)).toEqual({
    day: null,
    am: home,
    pm: hq,
  });
});

test('days in a row are one span, and a range is replaced within its days', () => {
  const mark = (day: string, location: WorkLocation = home) => ({
    dayKey: `2026-03-${day}`,
    part: 'day' as const,
    location,
  });
  expect(workLocationSpans([mark('02'), mark('01'), mark('05'), mark('03', office)])).toEqual([
    span(1, 2),
    span(3, 3, office),
    span(5, 5),
  ]);
  const replaced = replaceWorkLocationRange([span(1, 20)], '2026-03-05', '2026-03-06', [span(1, 5, hq)]);
  expect(replaced).toEqual([span(1, 4), span(5, 5, hq), span(7, 20)]);
  const merged = replaceWorkLocationRange(replaced, '2026-03-05', '2026-03-06', [span(1, 31)]);
  expect(merged).toEqual([span(1, 20)]);
  const halves = [
    { ...mark('02', hq), part: 'am' as const },
    { ...mark('02', office), part: 'pm' as const },
  ];
  expect(withoutDeadOffices(halves, new Set())).toEqual([mark('02', office)]);
});

test.each([
  [{ fromDay: '2026-02-30' }, 'Pick a day.'],
  [{ toDay: '2026-03-01' }, 'The last day is before the first.'],
  [{ toDay: '2026-06-04' }, 'Mark at most 92 days at a time.'],
  [{ toDay: '2026-06-03' }, 'That is further ahead than your company plans.'],
  [{ toDay: '2026-03-05', part: 'am' }, 'A morning or an afternoon is one day.'],
  [{ fromDay: '2026-02-22' }, 'You can only mark days from last week on.'],
  [{ location: { kind: 'away', place: ' ' } }, 'Say where you will be.'],
  [{ location: { kind: 'away', place: 'x'.repeat(61) } }, 'A place name is at most 60 characters.'],
  [{ location: { kind: 'away', place: 'Lisbon', zone: '+02:00' } }, 'That time zone is not one we know.'],
  [{ location: { kind: 'away', place: 'Lisbon', zone: 'Europe/Lisbon' } }, null],
])('a mark with %j', (fields, refusal) => {
  const window = workLocationWindow('2026-03-02', 60);
  const write = { ...span(4, 4), ...fields } as Parameters<typeof workLocationRefusal>[0];
  expect(workLocationRefusal(write, window)).toBe(refusal);
});

test('the local time of a workplace is shown only where it differs', () => {
  const offices = [{ id: 'hq', name: 'Head office', zone: 'Europe/Amsterdam' }];
  const at = Date.UTC(2026, 2, 10, 20, 30);
  const told = (zone: string, location: WorkLocation = hq) =>
    placeTimeIfDifferent(at, location, offices, zone);
  expect([told('Europe/Amsterdam'), told('Europe/London'), told('x')]).toEqual([
    null,
    '21:30 in Head office',
    '21:30 in Head office',
  ]);
  expect([told('UTC', office), told('UTC', home)]).toEqual([null, null]);
});

test('usual weeks that mean the same are written the same', () => {
  const entry = (part: WorkLocationPart, location: WorkLocation, weekday = 1) => ({
    weekday,
    part,
    location,
  });
  expect(normalizeWorkPattern([entry('am', home), entry('pm', home)])).toEqual([entry('day', home)]);
  expect(normalizeWorkPattern([entry('day', office, 0), entry('day', office), entry('pm', home)])).toEqual([
    entry('am', office),
    entry('pm', home),
    entry('day', office, 0),
  ]);
  const odd = [entry('day', home, 7), entry('day', { kind: 'away', place: 'x' })];
  expect([normalizeWorkPattern(odd), sameWorkPattern(odd, [])]).toEqual([[], true]);
  expect(odd.map((e) => workPatternRefusal([e]))).toEqual([
    'Pick a weekday.',
    'A usual week can only say home or an office.',
  ]);
});

test('the limit on remote work reports only what a change makes worse', () => {
  expect(normalizeWorkLimit({ maxRemoteDays: 7, officeWeekdays: [0, 3, 3, 9], block: 'x' })).toEqual({
    maxRemoteDays: null,
    officeWeekdays: [3, 0],
    block: false,
  });
  expect([normalizeWorkLimit({ officeWeekdays: [], block: true }), normalizeWorkLimit('x')]).toEqual([
    null,
    null,
  ]);
  const limit = { maxRemoteDays: 2, officeWeekdays: [2], block: true };
  expect(workLimitSummary(limit)).toBe('At most 2 remote days a week · Tuesday at the office');
  const at =
    (...days: number[]) =>
    (day: string) =>
      days.includes(Number(day.slice(8))) ? whole(home) : EMPTY_WORK_DAY;
  const issues = (before: number[], after: number[]) =>
    workLimitIssues(limit, ['2026-03-03', '2026-03-05'], at(...before), at(...after));
  expect(issues([2, 4, 6], [2, 4, 5, 6])).toEqual([
    'That makes 4 remote days in the week of Mon, Mar 2 — your company asks for at most 2.',
  ]);
  expect([issues([2, 3, 4, 5], [2, 3, 4]), issues([], [3])]).toEqual([
    [],
    ['Tuesday is an office day at your company.'],
  ]);
  const remote = (...weekdays: number[]) =>
    weekdays.map((weekday) => ({ weekday, part: 'day' as const, location: home }));
  const week = ['2026-03-02', '2026-03-03'];
  expect(workPatternChangeIssues(limit, remote(1), remote(2), [week], at())).toEqual([
    'Tuesday is an office day at your company.',
  ]);
  expect(workPatternChangeIssues(limit, remote(1, 3), remote(1, 3, 4), [], at())).toEqual([
    'Your usual week has 3 remote days — your company asks for at most 2.',
  ]);
});
