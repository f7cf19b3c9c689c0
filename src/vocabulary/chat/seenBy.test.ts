import { expect, it } from 'vitest';
import { inLoadedWindow, latchedExemptions, seenByMembers } from './seenBy';

it('names the readers of the newest message without me and its author', () => {
  const members = ['me', 'ann', 'bob', 'cem'].map((userId) => ({ userId }));
  const marks = new Map([
    ['me', 9],
    ['ann', 9],
    ['bob', 5],
    ['cem', 4],
  ]);
  const newest = { ts: 5, fromUserId: 'ann' };
  expect(seenByMembers(newest, members, marks, 'me', false)).toEqual([{ userId: 'bob' }]);
  expect(seenByMembers(newest, members, marks, 'me', true)).toEqual([]);
});

it('keeps extra rows within the loaded window, and those ever seen running', () => {
  const rows = [1, 5, 7, 9].map((ts) => ({ ts, id: `t${ts}` }));
  const times = (kept: readonly { ts: number }[]) => kept.map((r) => r.ts);
  expect(inLoadedWindow(rows, 5, false)).toBe(rows);
  expect(inLoadedWindow(rows, undefined, true)).toBe(rows);
  expect(times(inLoadedWindow(rows, 5, true))).toEqual([5, 7, 9]);

  const none: ReadonlySet<string> = new Set();
  const seen = latchedExemptions(
    none,
    rows,
    (r) => r.id,
    (r) => r.ts === 1,
  );
  expect(
    latchedExemptions(
      seen,
      rows,
      (r) => r.id,
      () => false,
    ),
  ).toBe(seen);
  expect(times(inLoadedWindow(rows, 5, true, (r) => seen.has(r.id), 7))).toEqual([1, 5, 7]);
});
