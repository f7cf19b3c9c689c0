import { expect, test } from 'vitest';
import { decideRestart, mayRestart, type RestartInputs } from './restartSafety';

test('a restart waits for everything that it would interrupt', () => {
  const idle: RestartInputs = {
    phase: 'signed-in',
    onboarded: true,
    locked: false,
    navigation: { thread: null, profile: null },
    linkWaits: false,
  };
  const safe = (state: Partial<RestartInputs>) => mayRestart({ ...idle, ...state });
  expect([safe({}), safe({ onboarded: null }), safe({ phase: 'signed-out', linkWaits: true })]).toEqual([
    true,
    true,
    true,
  ]);
  const holds: readonly Partial<RestartInputs>[] = [
    { locked: true },
    { navigation: { thread: { kind: 'dm', userId: 'ann' }, profile: null } },
    { navigation: { thread: null, profile: { userId: 'ann', displayName: 'Ann' } } },
    { linkWaits: true },
    { onboarded: false },
  ];
  expect(holds.filter(safe)).toEqual([]);
});

test.each<[string, { draftedAt?: number; atWork?: boolean; foreground?: boolean }]>([
  ['reload', { draftedAt: 0 }],
  ['wait', { draftedAt: 2_000_000 }],
  ['wait', { atWork: true }],
  ['wait-foreground', { foreground: false, atWork: true }],
])('%s: %o', (decision, { draftedAt = 0, atWork = false, foreground = true }) => {
  expect(
    decideRestart({
      foreground,
      now: 2_000_000,
      isAtWork: () => atWork,
      anyDraftWithContent: (since) => draftedAt >= since,
    }),
  ).toBe(decision);
});
