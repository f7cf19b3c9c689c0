import { expect, test } from 'vitest';
import { workweek } from '../doubles/hours';
import { nextPoortwachterStep, poortwachterSteps, sickChain } from './reintegration';
import { describeSickBalance } from './sickBalance';
import { sickRecoveredRefusal, sickReportRefusal } from './sickChecks';

test.each([
  [960, null, 'fullDays', '≈ 2 days', '16h'],
  [2700, 2400, 'fullDays', '≈ 5.6 days · 0.6 days over', '45h'],
  [480, 4800, 'fullDays', '≈ 1 of 10 days', '8h of 80h'],
  [2700, 2400, 'partialDays', '45h · 5h over', undefined],
  [0, 2400, 'partialDays', '0h of 40h', undefined],
  [0, null, 'fullDays', '', undefined],
] as const)(
  'sickness of %i minutes, of %s allowed, with a schedule in %s',
  (usedMinutes, allowanceMinutes, mode, figure, secondary) => {
    const told = describeSickBalance({ usedMinutes, allowanceMinutes }, workweek('9-17', { mode }));
    expect([told.figure, told.secondary]).toEqual([figure, secondary]);
    expect(told.headline).toBe(figure && `Sick this year: ${figure}`);
  },
);

test.each([
  ['2026-01-11', undefined, 'A sick report starts today or earlier.'],
  ['2025-12-01', undefined, null],
  ['2025-11-30', undefined, 'A sick report can reach back to 2025-12-01 at the earliest.'],
  ['2026-01-09', '2026-01-09', 'The day you expect to be back is after the first sick day.'],
  ['2026-01-09', '2027-01-10', null],
  ['2026-01-09', '2027-01-11', 'The day you expect to be back is 2027-01-10 at the latest.'],
  ['soon', undefined, 'That is not a valid date.'],
])('sick from %s, back %s', (first, back, refusal) => {
  expect(sickReportRefusal(first, back, '2026-01-10')).toBe(refusal);
});

test('the first day back is tomorrow at the latest', () => {
  const back = (day: string) => sickRecoveredRefusal('2026-12-30', day, '2026-12-31');
  expect(['2026-12-30', '2027-01-01', '2027-01-02', '2026-12-29'].map((day) => back(day) === null)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test('spells that follow closely are one sickness, and only sick days count', () => {
  const spell = (id: string, fromDay: string, recoveredDay?: string) => ({
    id,
    fromDay,
    ...(recoveredDay ? { recoveredDay } : {}),
  });
  const spells = [
    spell('now', '2026-03-01'),
    spell('before', '2026-02-01', '2026-02-04'),
    spell('long ago', '2026-01-01', '2026-01-04'),
    spell('withdrawn', '2026-02-20', '2026-02-20'),
  ];
  const chain = sickChain(spells, 'now');
  expect(chain.map(({ id }) => id)).toEqual(['before', 'now']);
  const steps = poortwachterSteps(chain, new Set([1]));
  expect(steps.slice(0, 2)).toEqual([
    { week: 1, dueDay: '2026-03-04', done: true },
    { week: 6, dueDay: '2026-04-08' },
  ]);
  expect([nextPoortwachterStep(steps)?.week, sickChain(spells, 'withdrawn')]).toEqual([6, []]);
});
