import { expect, test } from 'vitest';
import type { CommunityEvent } from '../../../vocabulary/community/communities';
import { weekdayLabels } from '../../../vocabulary/dates/timeLabels';
import { isEditableSeries, isUsableRepeatRule, repeatDayOptions, repeatRuleLabel } from './repeatRules';

const repeat = {
  freq: 'weekly',
  daysOfWeek: 0b1010,
  startMinute: 600,
  durationSec: 60,
  zone: 'UTC',
} as const;
const [mon, , wed] = weekdayLabels(1);

test.each([
  [repeat, `Repeats weekly on ${mon}, ${wed}`],
  [{ ...repeat, freq: 'every-n-weeks' }, `Repeats weekly on ${mon}, ${wed}`],
  [{ ...repeat, freq: 'every-n-weeks', intervalWeeks: 3 }, `Repeats every 3 weeks on ${mon}, ${wed}`],
  [{ ...repeat, intervalWeeks: 2 }, undefined],
  [{ ...repeat, freq: 'monthly' }, undefined],
  [{ ...repeat, daysOfWeek: 0 }, undefined],
  [undefined, undefined],
])('the repeat rule %j reads %s', (rule, label) => {
  expect(repeatRuleLabel(rule)).toBe(label);
});

const event: CommunityEvent = {
  id: 'e',
  communityId: 'c',
  title: 'Training',
  description: '',
  startsAt: 1,
  endsAt: 2,
  repeat,
};

test('a repeat rule can be edited only if all of it is understood', () => {
  expect(repeatDayOptions(0)[0]).toMatchObject({ weekday: 0, bit: 1 });
  expect(repeatDayOptions().at(-1)).toMatchObject({ weekday: 0, bit: 1 });
  const spoilt = [
    { startMinute: 1440 },
    { durationSec: 0 },
    { zone: '' },
    { freq: 'daily' },
    { daysOfWeek: 128 },
  ];
  expect(isUsableRepeatRule(repeat)).toBe(true);
  expect(spoilt.filter((fault) => isUsableRepeatRule({ ...repeat, ...fault }))).toEqual([]);
  expect(isEditableSeries({ ...event, seriesId: 's' })).toBe(true);
  expect(isEditableSeries(event)).toBe(false);
});
