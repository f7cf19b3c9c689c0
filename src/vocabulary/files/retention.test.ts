import { expect, test } from 'vitest';
import {
  effectiveRetentionPick,
  forwardRetention,
  knownMediaRetention,
  knownMediaRetentionPick,
  mediaTierApplies,
  retentionPicks,
} from './retention';

test('a pick from a newer server counts as none, and the server never keeps what is Direct-only', () => {
  expect(knownMediaRetention('direct')).toBeUndefined();
  expect(knownMediaRetentionPick('direct')).toBe('direct');
  expect(knownMediaRetentionPick('7d')).toBeUndefined();
});

test('only retentions that the conversation can keep are offered and used', () => {
  const all = { forcedDirect: false, direct: true, tiers: true };
  expect(retentionPicks(all)).toEqual(['30d', '1d', 'direct']);
  expect(retentionPicks({ ...all, forcedDirect: true })).toEqual(['direct']);
  expect(retentionPicks({ ...all, forcedDirect: true, direct: false })).toEqual(['30d', '1d']);
  expect(retentionPicks({ ...all, tiers: false })).toEqual([]);
  expect(effectiveRetentionPick('1d', ['direct'])).toBe('direct');
  expect(effectiveRetentionPick('direct', ['30d', '1d'])).toBe('30d');
  expect(effectiveRetentionPick(undefined, ['30d', '1d'])).toBe('30d');
  expect(effectiveRetentionPick('1d', [])).toBeUndefined();
  expect(forwardRetention('1d', '30d')).toBe('1d');
  expect(forwardRetention(undefined, 'direct')).toBe('direct');
  expect([mediaTierApplies('chan:a', false), mediaTierApplies('chan:a', true)]).toEqual([false, true]);
});
