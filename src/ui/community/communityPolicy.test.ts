import { expect, test } from 'vitest';
import { ALL_PERMS, PERM } from '../../vocabulary/community/permissions';
import {
  applyPolicyClamp,
  parseChannelRetentionDays,
  parseCommunityPolicy,
  parseWorkLimit,
  withChannelRetention,
  withDisabledFeatures,
  withWorkLimit,
  withWorkLocationsOff,
} from './communityPolicy';

test('disabled features come in a fixed order, and an invalid policy disables nothing', () => {
  const disabled = ['voice', 'nonsense', 'attachments', 'voice'];
  expect(parseCommunityPolicy(JSON.stringify({ disabled })).disabled).toEqual(['attachments', 'voice']);
  for (const text of [null, '', 'no json', 'null', '[]', '"x"', '{"disabled":"voice"}']) {
    expect(parseCommunityPolicy(text).disabled).toEqual([]);
  }
});

test('a disabled feature takes away its own rights only', () => {
  expect(applyPolicyClamp(ALL_PERMS, ['voice', 'nonsense'])).toBe(
    ALL_PERMS - PERM.JOIN_CALL - PERM.START_CALL,
  );
  expect(applyPolicyClamp(ALL_PERMS, [])).toBe(ALL_PERMS);
});

test('changing one key of a policy keeps all others, unknown ones too', () => {
  const before = '{"later":{"a":1},"channelRetentionDays":7,"workLocationsOff":true}';
  expect(withChannelRetention(before, 30)).toBe(before.replace('7', '30'));
  expect(withDisabledFeatures(before, ['voice'])).toBe(before.replace(/}$/, ',"disabled":["voice"]}'));
  expect(withWorkLocationsOff(before, false)).toBe('{"later":{"a":1},"channelRetentionDays":7}');
  expect(withChannelRetention('{"channelRetentionDays":7}', 0)).toBe(null);
  expect(withDisabledFeatures(null, [])).toBe(null);
});

test('a retention counts only if it is a whole number of days', () => {
  const read = (days: unknown) => parseChannelRetentionDays(JSON.stringify({ channelRetentionDays: days }));
  expect([1, 36_500, 0, 36_501, 1.5, '7'].map(read)).toEqual([1, 36_500, null, null, null, null]);
});

test('a work limit is normalised, and removed when it limits nothing', () => {
  const raw = { maxRemoteDays: 7, officeWeekdays: [0, 3, 3, 9], block: 'yes' };
  const limit = { maxRemoteDays: null, officeWeekdays: [3, 0], block: false };
  expect(parseWorkLimit(JSON.stringify({ workLimit: raw }))).toEqual(limit);
  expect(parseWorkLimit('{"workLimit":[]}')).toBe(null);
  expect(withWorkLimit(withWorkLimit(null, limit), { ...limit, officeWeekdays: [] })).toBe(null);
});
