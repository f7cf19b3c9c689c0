import { expect, it } from 'vitest';
import { dmReceiptLabel, dmReceiptState, dmSeenMarkerId } from './receipts';

const base = {
  last: { fromUserId: 'me', ts: 50, deliveredAt: 51 },
  myId: 'me',
  readUpTo: 0,
  parked: false,
  unsentAfter: false,
};

it('shows one receipt under my newest message', () => {
  const states = [
    base,
    { ...base, readUpTo: 50 },
    { ...base, readUpTo: 50, readAt: 70 },
    { ...base, readUpTo: 50, parked: true },
    { ...base, readUpTo: 50, unsentAfter: true },
    { ...base, last: { ...base.last, fromUserId: 'ann' } },
    { ...base, last: { fromUserId: 'me', ts: 50 } },
  ].map(dmReceiptState);
  const none = undefined;
  expect(states).toEqual([
    { kind: 'delivered' },
    { kind: 'seen', at: 50 },
    { kind: 'seen', at: 70 },
    none,
    none,
    none,
    none,
  ]);
  expect(dmReceiptLabel({ ...base, readUpTo: 50 }, 60, (ts, now) => `${ts} of ${now}`)).toBe('Seen 50 of 60');
});

it('marks the newest message that was read, unless the receipt line says it', () => {
  const thread = (...from: string[]) => from.map((fromUserId, i) => ({ id: `m${i}`, ts: i, fromUserId }));
  expect(dmSeenMarkerId(thread('me', 'me', 'me'), 'me', 1, false)).toBe('m1');
  expect(dmSeenMarkerId(thread('me', 'me', 'me'), 'me', 2, false)).toBeUndefined();
  expect(dmSeenMarkerId(thread('me', 'me', 'me'), 'me', 2, false, undefined, false)).toBe('m2');
  expect(dmSeenMarkerId(thread('me', 'ann', 'me'), 'me', 0, false)).toBeUndefined();
  expect(dmSeenMarkerId(thread('me', 'me'), 'me', 0, true)).toBeUndefined();
  expect(dmSeenMarkerId(thread('me', 'me', 'ctl'), 'me', 0, false, (m) => m.fromUserId === 'ctl')).toBe('m0');
});
