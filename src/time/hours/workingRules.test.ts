import { expect, test } from 'vitest';
import { changed, hours } from '../doubles/hours';
import type { WorkingRules } from '../records';
import {
  dayRules,
  type OwnWrite,
  placementRefusal,
  planOwnWrite,
  rulesForContract,
  workingRulesRefusal,
} from './workingRules';
import { describeDayRules, describeWorkingRules, summarizeWeek } from './workingRuleTexts';

const week = <T>(day: T) => Array<T>(7).fill(day);
const rules: WorkingRules = {
  id: 'r1',
  flex: true,
  window: week(hours('8-18')),
  core: week(hours('10-15')),
  maxBlocksPerDay: null,
  minBlockMinutes: null,
};

test.each([
  ['9-17', null, {}, null],
  ['11-19', null, {}, 'Your hours must fall within 08:00–18:00.'],
  ['12-17', null, {}, 'You need to be working during your core time 10:00–12:00.'],
  ['', null, {}, null],
  ['13-18', 720, {}, 'You need to be working during your core time 12:00–13:00.'],
  ['9-17', null, { window: week([]) }, 'Your working rules allow no hours on this day.'],
  ['8-10 10-12 13-15', null, { core: week([]), maxBlocksPerDay: 2 }, null],
  ['9-15 16-17', null, { maxBlocksPerDay: 1 }, 'Your working rules allow at most 1 block in a day.'],
  ['8-8:30 10-15', 600, { minBlockMinutes: 60 }, null],
  [
    '10-15 16-16:30',
    600,
    { minBlockMinutes: 60 },
    'Each block must be at least 1h long (16:00–16:30 is shorter).',
  ],
])('hours %s under the working rules, at minute %s', (blocks, now, changes, refusal) => {
  expect(placementRefusal(hours(blocks), dayRules({ ...rules, ...changes }, 1), now)).toBe(refusal);
});

test('a schedule without a rule set takes the default, one whose set is gone has none', () => {
  const answer = { sets: [rules], defaultId: 'r1' };
  expect(rulesForContract(null, answer)).toBe(rules);
  expect(rulesForContract('gone', answer)).toBeNull();
  expect(rulesForContract(undefined, { ...answer, defaultId: null })).toBeNull();
  expect(dayRules(rules, 1, week([])).core).toEqual([]);
});

test('moving hours within future flexible days applies at once, anything else needs approval', () => {
  const today = '2026-03-04';
  const plan = (changes: OwnWrite['changes'], more: Partial<OwnWrite> = {}) =>
    planOwnWrite({
      changes,
      rulesFor: () => dayRules(rules, 1),
      canManageOwn: false,
      today,
      nowMinute: 480,
      ...more,
    });
  const later = [changed(today, '9-17', '10-18')];
  expect(plan(later)).toEqual({ direct: true, refusals: [] });
  expect(plan(later, { nowMinute: 570 }).direct).toBe(false);
  expect(plan([changed('2026-03-03', '9-17', '10-18')]).direct).toBe(false);
  const acrossDays = [changed('2026-03-05', '9-17', '9-16'), changed('2026-03-06', '9-17', '9-18')];
  expect(plan(acrossDays, { canManageOwn: true })).toEqual({ direct: false, refusals: [] });
  expect(plan([changed('2026-03-05', '9-17', '11-19')]).refusals).toEqual([
    { dayKey: '2026-03-05', reason: 'Your hours must fall within 08:00–18:00.' },
  ]);
  const fixed = { rulesFor: () => null };
  expect([plan(acrossDays, fixed).direct, plan(acrossDays, { ...fixed, canManageOwn: true }).direct]).toEqual(
    [false, true],
  );
  expect(plan([])).toEqual({ direct: false, refusals: [] });
});

test('working rules are checked and described', () => {
  const monday = (day: string) => rules.window.map((all, i) => (i === 1 ? hours(day) : all));
  expect(workingRulesRefusal(rules)).toBeNull();
  expect(workingRulesRefusal({ ...rules, core: monday('7-9') as WorkingRules['core'] })).toBe(
    'Monday: the core times must fall inside the allowed hours.',
  );
  expect(workingRulesRefusal({ ...rules, maxBlocksPerDay: 7 })).toMatch('between 1 and 6');
  const days = [null, ...Array(5).fill('09:00–17:00'), 'no hours'];
  expect(summarizeWeek(days, (day) => day)).toBe('Mon–Fri 09:00–17:00 · Sat no hours');
  expect(describeWorkingRules({ ...rules, maxBlocksPerDay: 2, minBlockMinutes: 60 }).details).toEqual([
    'Hours Mon–Sun 08:00–18:00',
    'Core time Mon–Sun 10:00–15:00',
    'at most 2 blocks a day, each 1h or more',
  ]);
  expect(describeDayRules(dayRules(rules, 1), 480)).toBe(
    'Flexible: 8h this day · within 08:00–18:00 · core time 10:00–15:00',
  );
});
