import { describe, expect, test } from 'vitest';
import {
  aik,
  aikPub,
  deviceV2,
  otherAikPub,
  startV1,
  startV2,
  successorOf,
  xPubOf,
} from '../doubles/accounts';
import { chainOf, identities, signed } from '../doubles/chains';
import {
  addHeld,
  carryPin,
  heldRosterOf,
  markPinVerified,
  markSplitView,
  parseStoredPin,
  pinAsk,
  pinHashAt,
  pinHkListing,
  pinOf,
  pinRosterAt,
  pinUsable,
  pinV2At,
  remember,
  rostersKnown,
} from './pin';
import type { HeldAik, HeldRoster, RosterPin, SecretRosterV2, SideWalk } from './rosterTypes';
import { signRoster } from './rosterV1';
import { hkIdOf, openAnyRoster, VIA } from './rosterV2';
import { walk } from './rosterWalk';
import { keepLineDismissal, vouchedLineKey } from './vouchedLine';

const pinned = (rosters: readonly SecretRosterV2[]): RosterPin => {
  const [first, ...rest] = rosters.map(signed);
  return walk(pinOf(openAnyRoster(first!), 'ana', 5), rest, 'ana', []);
};
const pin = pinned([startV2]);
const held = (n: number): HeldAik => ({
  aikPub: String(n).padStart(43, 'h'),
  epoch: n,
  rosterHash: `hash ${n}`,
});
const newHk = (n: number, epoch: number) => ({ hk: { hkPub: xPubOf(n), hkEpoch: epoch } });

test('a pin keeps every hash, and one log entry for each change of keys', () => {
  const quiet = pinned(chainOf(startV2, ...Array.from({ length: 9 }, () => ({}))));
  expect([quiet.v2!.log.length, quiet.hkIds!.length, Object.keys(quiet.hashes!).length]).toEqual([1, 1, 10]);
  const rotated = pinned(chainOf(startV2, {}, newHk(102, 3), {}));
  expect(rotated.v2!.log.map((entry) => entry.epoch)).toEqual([1, 3]);
  expect(pinRosterAt(rotated, aikPub, 2)!.hk).toEqual(startV2.hk);
  expect(pinRosterAt(rotated, aikPub, 4)).toMatchObject({
    epoch: 4,
    hk: newHk(102, 3).hk,
    linkedStart: false,
  });
  expect(pinRosterAt(rotated, aikPub, 5)).toBeNull();
  expect(pinHashAt(rotated, aikPub, 2)).toBe(rotated.hashes![2]);
  expect(pinHashAt(rotated, otherAikPub, 2)).toBeUndefined();
  expect([pinV2At(rotated, aikPub, 4), pinV2At(rotated, aikPub, 5)]).toEqual([true, undefined]);
  expect(pinHkListing(rotated)).toEqual({ order: [101, 102].map((n) => hkIdOf(xPubOf(n))), complete: true });
});

test('a pin of version 1 has no hashes to compare, and knows that it was not on version 2', () => {
  const old = pinOf(openAnyRoster(signRoster(startV1, aik)), 'ana', 5);
  expect(old).toMatchObject({ v1Start: true, epoch: 1 });
  expect([pinHashAt(old, aikPub, 1), pinHashAt(old, aikPub, 0)]).toEqual([old.rosterHash, undefined]);
  expect(pinV2At(old, aikPub, 1)).toBe(false);
  expect(pinHkListing(old).complete).toBe(false);
});

test('a full list of older identities drops the oldest, but for the one to keep', () => {
  const full = Array.from({ length: 16 }, (_, n) => held(n));
  expect(remember(full, held(16))).toEqual([...full.slice(1), held(16)]);
  expect(remember(full, held(16), held(0).aikPub)).toEqual([held(0), ...full.slice(2), held(16)]);
  expect(remember(full, { ...held(3), epoch: 99 }).at(-1)!.epoch).toBe(99);
  expect(remember(full, { ...held(1), aikPub: '' })).toBe(full);
});

test('a held roster has room for the newest removed devices, and says when some are missing', () => {
  const removed = Array.from({ length: 40 }, (_, n) => ({ ...deviceV2(n + 2), removedEpoch: n + 2 }));
  const roster = heldRosterOf({ ...pin, removed }, new Set([deviceV2(1).sdId]), true);
  expect(roster.devices).toHaveLength(32);
  expect(roster.devices[0]).toMatchObject({ sdId: deviceV2(1).sdId, removedEpoch: 0 });
  expect(roster.devices.at(-1)!.sdId).toBe(deviceV2(41).sdId);
  expect(roster).toMatchObject({ truncated: true, closedByLink: true });
  expect(heldRosterOf(pin, new Set(), false)).toMatchObject({
    truncated: false,
    devices: [{ removedEpoch: 2 }],
  });
  const many = Array.from({ length: 17 }, (_, n) => ({ ...roster, aikPub: `${n}` }));
  expect(addHeld(many.slice(0, 16), [many[16]!, many[1]!])).toEqual([...many.slice(2), many[1]]);
});

const link = { fromAikPub: aikPub, toAikPub: otherAikPub, link: 'sig' };
const side: SideWalk = { links: [link], hop: 0, held: [], dropped: [], at: 1 };

describe('a stored pin', () => {
  test('reads back as it was', () => {
    const walking = { ...pin, side: { ...side, chain: pin, ended: true as const } };
    for (const stored of [pin, walking]) {
      expect(parseStoredPin(JSON.stringify(stored), 'ana', 9)).toEqual(stored);
    }
  });

  test.each<[string, object]>([
    ['another account', { userId: 'bob' }],
    ['another version', { v: 2 }],
    ['null for an absent part', { v2: null }],
    ['no list', { hkIds: null }],
    ['a fraction', { epoch: 0.5 }],
    ['a hop past the links', { side: { ...side, hop: 1 } }],
    ['too many links', { side: { ...side, links: Array.from({ length: 17 }, () => link) } }],
    ['a mark that is not set', { side: { ...side, ended: false } }],
  ])('counts as tampered with, with %s', (_what, changes) => {
    expect(parseStoredPin(JSON.stringify({ ...pin, ...changes }), 'ana', 9)).toMatchObject({
      aikPub: '',
      epoch: 0,
      tampered: { reason: 'unreadable', at: 9 },
    });
  });

  test('counts as tampered with when it can’t be read at all', () => {
    expect(['', 'null', '[]'].map((text) => parseStoredPin(text, 'ana', 9).tampered?.at)).toEqual([9, 9, 9]);
  });
});

test('what to ask for next follows the state of the walk', () => {
  const walking = (changes: Partial<SideWalk>): RosterPin => ({ ...pin, side: { ...side, ...changes } });
  const pinnedAsk = { aikPub, sinceEpoch: 1 };
  expect([
    pinAsk(null),
    pinAsk(pin),
    pinAsk(parseStoredPin('', 'ana', 1)),
    pinAsk(walking({})),
    pinAsk(walking({ chain: { ...pin, epoch: 7 } })),
    pinAsk(walking({ needPrev: 1 })),
    pinAsk(walking({ needPrev: 1, prev: { ...pin, aikPub: identities[2]!, epoch: 4 } })),
    pinAsk(walking({ ended: true })),
    pinAsk(walking({ ended: true, restarted: true })),
  ]).toEqual([
    {},
    pinnedAsk,
    {},
    { aikPub: otherAikPub, sinceEpoch: 0 },
    { aikPub: otherAikPub, sinceEpoch: 7 },
    pinnedAsk,
    { aikPub: identities[2], sinceEpoch: 4 },
    pinnedAsk,
    {},
  ]);
});

test('verifying a pin settles its open changes, and a split view ends its side walk', () => {
  const vouched = { fromAikPub: otherAikPub, at: 3 };
  const pendingChange = { fromAikPub: otherAikPub, linked: true, wasVerified: true, at: 2 };
  expect(vouchedLineKey({ ...pin, vouched })).toBe(`vouched:${otherAikPub}:3`);
  expect(vouchedLineKey({ ...pin, vouched, pendingChange })).toBeNull();
  expect(markPinVerified({ ...pin, vouched, pendingChange }, true)).toEqual({ ...pin, verified: true });
  expect(markPinVerified(pin, false)).toBe(pin);
  const split = markSplitView({ ...pin, side }, 8);
  expect(split).toEqual({ ...pin, tampered: { reason: 'split-view', at: 8 }, splitView: true });
  expect(markSplitView(split, 9).tampered!.at).toBe(8);
  expect([pin, split, { ...pin, partial: true as const }].map(pinUsable)).toEqual([true, false, false]);
});

test('a server that was set back leaves a pin what it knew, and one that lies to people does not', () => {
  const setBack = { ...pin, tampered: { reason: 'rollback', at: 8 } } as const;
  expect([pin, setBack, markSplitView(pin, 8)].map((one) => rostersKnown(one).length)).toEqual([1, 1, 0]);
});

test('a new dismissal replaces those of the same contact’s identity line alone', () => {
  const added = 'ana#vouched:B:2';
  const stored = [added, 'ana#vouched:A:1', 'bob#vouched:A:1', 'ana#old', 'an'];
  expect(stored.filter((key) => keepLineDismissal(key, added))).toEqual(stored.slice(2));
  expect(keepLineDismissal('ana#vouched:A:1', 'ana#old')).toBe(true);
});

test('another device is told the furthest trusted head, and what the account left behind', () => {
  const roster: HeldRoster = heldRosterOf(pin, new Set(), false);
  const carried = carryPin({
    ...pin,
    forked: true,
    floor: { epoch: 7, rosterHash: 'floor' },
    heldAiks: [held(1), held(2), { ...held(3), aikPub }],
    pendingChange: { fromAikPub: held(1).aikPub, linked: true, wasVerified: false, at: 2 },
    heldRosters: [roster, roster, { ...roster, hkIds: Array.from({ length: 65 }, (_, n) => String(n)) }],
  });
  expect(carried).toMatchObject({
    epoch: 7,
    rosterHash: 'floor',
    tampered: true,
    forked: true,
    pendingChange: { fromAikPub: held(1).aikPub, linked: true, wasVerified: false },
    heldAiks: [held(2).aikPub, held(1).aikPub],
  });
  expect(carried.heldRosters!.map((one) => [one.hkIds.length, one.hkIdsTruncated])).toEqual([
    [1, false],
    [64, true],
  ]);
  expect(Object.keys(carryPin(pin))).not.toContain('pendingChange');
});

test('a device that went is remembered with the epoch that dropped it', () => {
  const two = successorOf(startV2, { devices: [deviceV2(1), deviceV2(2, 2, VIA.scan)] });
  const one = successorOf(two, { devices: [deviceV2(1)], ...newHk(102, 3) });
  expect(pinned([startV2, two, one]).removed).toEqual([{ ...deviceV2(2, 2, VIA.scan), removedEpoch: 3 }]);
});
