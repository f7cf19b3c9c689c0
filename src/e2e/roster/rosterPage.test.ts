import { describe, expect, test } from 'vitest';
import { nextTask } from '../../platform/nextTask';
import { aikPub, deviceV2, otherAikPub, recoveryOf, startV2, successorOf, xPubOf } from '../doubles/accounts';
import { chainOf, currentOf, linkedAfter, linkTo, pageOf, signed } from '../doubles/chains';
import { deviceAt } from '../message/deviceStanding';
import { acceptPinChange, carryPin, markPinVerified, parseStoredPin } from './pin';
import { repinAfterVerification, repinWalk } from './repin';
import { applyRosterPage, openPageAhead } from './rosterPage';
import type { CarriedPin, PageResult, RosterPage, RosterPin, SecretRosterV2 } from './rosterTypes';
import { VIA } from './rosterV2';

const two = [deviceV2(1), deviceV2(2, 2, VIA.scan)];
const chain = chainOf(
  startV2,
  { devices: two },
  { recovery: recoveryOf(120, 3) },
  { devices: [deviceV2(1)], hk: { hkPub: xPubOf(102), hkEpoch: 4 } },
);
const apply = (pin: RosterPin | null, page: RosterPage, carried?: CarriedPin) =>
  applyRosterPage(pin, page, 50, 'ana', carried, { quiet: false });
const reasonFor = ({ events }: PageResult) =>
  events.length === 1 && events[0]!.kind === 'tampered' ? events[0]!.reason : 'fine';
const pinAt = (length: number): RosterPin => apply(null, pageOf(chain.slice(0, length))).pin!;

describe('the first roster page of an account', () => {
  test('is trusted, and tells what happened since', () => {
    const { pin, events, needMore } = apply(null, pageOf(chain));
    expect(events).toEqual([
      { kind: 'first', aikPub },
      { kind: 'added', device: two[1], epoch: 2 },
      { kind: 'recovery', change: 'added', epoch: 3 },
      { kind: 'removed', device: two[1], epoch: 4 },
    ]);
    expect([pin!.epoch, pin!.verified, needMore]).toEqual([4, false, false]);
  });

  test('of several leaves a partial pin that the next ones complete', () => {
    const current = currentOf(chain[3]!);
    const first = apply(null, pageOf(chain.slice(0, 2), { current, more: true }));
    expect(first).toMatchObject({ needMore: true, pin: { epoch: 2, partial: true } });
    // Entries that the pin has walked before may come again.
    const last = apply(first.pin, pageOf(chain.slice(1)));
    expect(last.pin).toEqual(apply(null, pageOf(chain)).pin);
  });

  test('can say that there is no identity', () => {
    const none = { userId: 'ana', entries: [], more: false };
    expect(apply(null, none)).toEqual({ pin: null, events: [{ kind: 'no-identity' }], needMore: false });
    expect(reasonFor(apply(pinAt(1), none))).toBe('no-identity');
  });
});

test('a page opened ahead leaves time for other things, and is not opened again', async () => {
  const page = pageOf(chain);
  let [now, others, isDone] = [0, 0, false];
  const ahead = openPageAhead(
    { ...page, entries: [...page.entries, null as never] },
    { monotonic: () => (now += 3) },
  ).then(() => {
    isDone = true;
  });
  for (; !isDone; others++) await nextTask();
  await ahead;
  expect(others).toBeGreaterThan(3);
  const broken = page.entries.map((entry) => Object.assign(entry, { sig: '' }));
  expect(apply(null, { ...page, entries: broken }).pin).toMatchObject({ epoch: 4 });
});

test('only a bad user id throws', () => {
  expect(() => applyRosterPage(null, pageOf(chain), 1, '')).toThrow('expected userId');
});

const rival = successorOf(chain[0]!, { recovery: recoveryOf(121, 2) });
const badLink = { ...linkTo(linkedAfter(chain[3]!)), link: 'x'.repeat(129) };
test.each<[string, string, number, RosterPage]>([
  ['bad-chain', 'another account', 1, pageOf(chain, { userId: 'bob' })],
  ['bad-chain', 'too many entries', 1, pageOf(chain, { entries: Array(17).fill(signed(startV2)) })],
  ['bad-chain', 'a malformed link', 1, pageOf(chain, { links: [badLink] })],
  ['bad-chain', 'a malformed head', 1, pageOf(chain, { current: { aikPub, epoch: '4' } as never })],
  ['bad-chain', 'a roster left out', 1, pageOf([chain[2]!, chain[3]!])],
  ['bad-chain', 'more than the head names', 1, pageOf(chain, { current: currentOf(chain[2]!) })],
  ['rollback', 'an older head', 4, pageOf(chain.slice(0, 3))],
  ['no-chain', 'no entries', 1, pageOf(chain, { entries: [] })],
  ['no-chain', 'a promise of more that brings nothing', 2, pageOf(chain, { entries: [], more: true })],
  [
    'no-chain',
    'the same page again',
    2,
    pageOf(chain.slice(0, 2), { current: currentOf(chain[3]!), more: true }),
  ],
  ['no-chain', 'an end before the head', 1, pageOf(chain.slice(0, 3), { current: currentOf(chain[3]!) })],
  ['fork', 'another head for the pinned epoch', 2, pageOf([rival], { entries: [] })],
  ['fork', 'a second roster for the pinned epoch', 2, pageOf([startV2, rival])],
  ['fork', 'a second roster on the way', 2, pageOf([rival, successorOf(rival)])],
])('a dishonest page marks the pin as tampered with: %s for %s', (reason, _what, pinnedTo, page) => {
  const before = pinAt(pinnedTo);
  const result = apply(before, page);
  expect(reasonFor(result)).toBe(reason);
  // `forked` can never be undone, so only a fork that the page itself proves sets it.
  expect(result.pin!.forked ?? false).toBe(reason === 'fork' && page.entries.length > 0);
  const again = applyRosterPage(result.pin, page, 99, 'ana');
  expect(again.pin!.tampered).toEqual({ reason, at: 50 });
});

describe('a new identity', () => {
  const head = chain[3]!;
  const old = pinAt(4);
  const start = linkedAfter(head);
  const vouching = { link: { fromAikPub: aikPub, sig: linkTo(start).link } };
  const unlinked: SecretRosterV2 = {
    ...startV2,
    aikPub: otherAikPub,
    hk: { hkPub: xPubOf(111), hkEpoch: 1 },
  };

  test('waits for the person, vouched for or not', () => {
    const vouched = apply({ ...old, verified: true }, pageOf([start], vouching));
    expect(vouched.events).toEqual([{ kind: 'reset', fromAikPub: aikPub, linked: true }]);
    expect(vouched.pin).toMatchObject({
      aikPub: otherAikPub,
      verified: false,
      pendingChange: { fromAikPub: aikPub, linked: true, wasVerified: true, at: 50 },
      heldAiks: [{ aikPub, epoch: 4, rosterHash: old.rosterHash }],
      heldRosters: [{ aikPub, finalEpoch: 4, closedByLink: true }],
    });
    const alone = apply(old, pageOf([start]));
    expect(alone.pin!.pendingChange!.linked).toBe(false);
    expect(alone.pin!.heldRosters![0]!.closedByLink).toBe(false);
    const inbound = linkTo(unlinked);
    expect(apply(old, pageOf([unlinked], { inbound })).pin!.pendingChange!.linked).toBe(true);
  });

  test('after another one keeps what the person last accepted', () => {
    const second = linkedAfter(start);
    const link = { fromAikPub: otherAikPub, sig: linkTo(second).link };
    const change = (first: RosterPage) =>
      apply(apply(old, first).pin, pageOf([second], { link })).pin!.pendingChange;
    expect(change(pageOf([start], vouching))).toMatchObject({ fromAikPub: aikPub, linked: true });
    expect(change(pageOf([start]))).toMatchObject({ fromAikPub: aikPub, linked: false });
  });

  test('is trusted with those before it that nobody accepted only where each continues the last', () => {
    const [second, third] = [linkedAfter(unlinked), linkedAfter(linkedAfter(unlinked))];
    const link = { fromAikPub: otherAikPub, sig: linkTo(second).link };
    const between = apply(old, pageOf([unlinked])).pin!;
    const continued = apply(between, pageOf([second], { link })).pin!;
    const strange = apply(continued, pageOf([third])).pin!;
    const standings = (pin: RosterPin) =>
      [aikPub, otherAikPub, second.aikPub].map((id) => deviceAt(pin, id, 1, deviceV2(1).sdId).kind).join();
    expect(standings(continued)).toBe('listed,pending,pending');
    expect(standings(acceptPinChange(continued))).toBe('listed,listed,listed');
    expect([strange, markPinVerified(strange, true)].map(standings)).toEqual([
      'listed,earlier,earlier',
      'listed,earlier,earlier',
    ]);
    // Earlier versions of the app kept the rosters of every identity.
    const heldRosters = [between, continued].flatMap((pin) => pin.heldRosters!.slice(-1));
    const keptAll = {
      ...strange,
      heldRosters: [heldRosters[0]!, { ...heldRosters[1]!, closedByLink: false }],
    };
    expect(standings(keptAll)).toBe('listed,pending,earlier');
    expect(standings(acceptPinChange(keptAll))).toBe('listed,earlier,earlier');

    const tampered = { ...continued, tampered: { reason: 'fork', at: 1 } as const };
    const again = (start: SecretRosterV2) =>
      repinAfterVerification(tampered, pageOf([start]), 60, start.aikPub)!;
    expect([again(second), again(third)].map(standings)).toEqual([
      'listed,listed,listed',
      'listed,earlier,earlier',
    ]);
  });

  test('leaves those before the last accepted one trusted, also where that one was tampered with', () => {
    const accepted = acceptPinChange(apply(old, pageOf([unlinked])).pin!);
    const tampered = apply(accepted, pageOf([successorOf(unlinked)], { entries: [] })).pin!;
    const next = { ...linkedAfter(unlinked), linkedStart: false, prevHash: startV2.prevHash };
    const changed = apply(tampered, pageOf([next])).pin!;
    expect(changed).toMatchObject({ pendingChange: { fromAikPub: otherAikPub }, tampered: {} });
    const again = repinAfterVerification(changed, pageOf([next]), 60, next.aikPub)!;
    const standing = (pin: RosterPin, id: string) => deviceAt(pin, id, 1, deviceV2(1).sdId).kind;
    expect([aikPub, otherAikPub].map((id) => standing(again, id))).toEqual(['listed', 'earlier']);

    // A pin from another device may lack the last accepted identity's roster, and lists that identity last.
    const second = linkedAfter(unlinked);
    const link = { fromAikPub: otherAikPub, sig: linkTo(second).link };
    const strange = apply(apply(old, pageOf([unlinked])).pin, pageOf([second], { link })).pin!;
    const carried = carryPin({ ...strange, heldRosters: strange.heldRosters!.slice(1) });
    expect(standing(apply(null, pageOf([second]), carried).pin!, otherAikPub)).toBe('pending');
  });

  test('is not taken as linked from a head that the pin never walked, and is refused from one it has passed', () => {
    const later = linkedAfter(successorOf(head));
    const unknown = apply(old, pageOf([later], { link: { fromAikPub: aikPub, sig: linkTo(later).link } }));
    expect(unknown.pin!.pendingChange!.linked).toBe(false);
    const earlier = linkedAfter(chain[2]!);
    const link = { fromAikPub: aikPub, sig: linkTo(earlier).link };
    expect(reasonFor(apply(old, pageOf([earlier], { link })))).toBe('rollback');
  });

  test('that the account had before, or with an old hidden key, is refused', () => {
    const moved = apply(old, pageOf([start], vouching)).pin!;
    expect(reasonFor(apply(moved, pageOf(chain)))).toBe('rollback');
    expect(reasonFor(apply(old, pageOf([{ ...unlinked, hk: startV2.hk }])))).toBe('bad-chain');
  });

  test('is asked for once the old chain has ended', () => {
    const away = pageOf([head], { chainAikPub: aikPub, current: currentOf(start) });
    expect(apply(pinAt(3), away)).toMatchObject({ pin: { epoch: 4, aikPub }, needMore: true, ask: {} });
    expect(apply(old, { ...away, chainAikPub: otherAikPub })).toEqual({
      pin: old,
      events: [],
      needMore: false,
    });
    expect(reasonFor(apply(old, { ...away, more: true }))).toBe('no-chain');
  });
});

describe('a pin from another device', () => {
  const carried = carryPin({ ...pinAt(3), verified: true });

  test('counts once the chain has passed the head that it was at', () => {
    const { pin, events } = apply(null, pageOf(chain), carried);
    expect(pin).toMatchObject({ epoch: 4, verified: true });
    expect(pin).not.toHaveProperty('floor');
    expect(events.map((event) => event.kind)).not.toContain('first');
    expect(reasonFor(apply(null, pageOf(chain.slice(0, 2)), carried))).toBe('rollback');
  });

  test('keeps what was wrong with it, and finds a fork', () => {
    const forked = apply(null, pageOf([startV2, rival, successorOf(rival)]), carried);
    expect([reasonFor(forked), forked.pin!.forked]).toEqual(['fork', true]);
    const told = apply(null, pageOf(chain), { ...carried, tampered: true, forked: true });
    expect(told.pin).toMatchObject({ epoch: 4, tampered: { reason: 'carried' }, forked: true });
  });

  test('asks the person when the identity has changed since', () => {
    const start = linkedAfter(chain[3]!);
    const { pin } = apply(null, pageOf([start]), carried);
    expect(pin).toMatchObject({
      pendingChange: { fromAikPub: aikPub, wasVerified: true },
      heldAiks: [{ aikPub, epoch: 0 }],
    });
    const away = pageOf(chain, { chainAikPub: aikPub, current: currentOf(start) });
    expect(apply(null, away, carried)).toMatchObject({ pin: { epoch: 4, verified: true }, needMore: true });
  });
});

describe('verifying again', () => {
  const repin = (old: RosterPin, page: RosterPage, identity = aikPub) =>
    repinAfterVerification(old, page, 60, identity);

  test('mends a tampered pin whose head the chain still passes', () => {
    const old = { ...pinAt(2), tampered: { reason: 'rollback', at: 1 } as const, splitView: true as const };
    const pin = repin(old, pageOf(chain))!;
    expect(pin).toMatchObject({ epoch: 4, verified: true, splitView: true });
    expect(pin).not.toHaveProperty('tampered');
    expect(repin(old, pageOf([startV2, rival]))).toBeNull();
    expect(repin(old, pageOf(chain), otherAikPub)).toBeNull();
  });

  test('takes a new identity, and remembers the old one', () => {
    const start = linkedAfter(chain[3]!);
    const pin = repin(pinAt(4), pageOf([start]), otherAikPub)!;
    expect(pin).toMatchObject({ aikPub: otherAikPub, verified: true, heldAiks: [{ aikPub, epoch: 4 }] });
    expect(pin).not.toHaveProperty('pendingChange');
    expect(repin(pin, pageOf(chain))).toBeNull();
  });

  test('takes back the identity that a change nobody accepted led away from, and no other one', () => {
    const start = linkedAfter(chain[3]!);
    const shown = apply(pinAt(4), pageOf([start])).pin!;
    expect(shown).toMatchObject({ aikPub: otherAikPub, pendingChange: { fromAikPub: aikPub } });
    const back = apply(shown, pageOf(chain)).pin!;
    expect(back.tampered).toMatchObject({ reason: 'rollback' });
    const trusted = repin(back, pageOf(chain))!;
    expect(trusted).toMatchObject({ aikPub, epoch: 4, verified: true, heldAiks: [{ aikPub: otherAikPub }] });
    expect(repinWalk(trusted, pageOf([start]), 60, otherAikPub).refused).toBe('left-before');
    expect(repinWalk(back, pageOf(chain.slice(0, 2)), 60, aikPub).refused, 'an older head').toBe('unsound');
  });

  test('gives an unreadable pin a new start, and never takes back a removed device', () => {
    expect(repin(parseStoredPin('', 'ana', 1), pageOf(chain))).toMatchObject({ epoch: 4, verified: true });
    const removed = [{ ...deviceV2(1), removedEpoch: 2 }];
    expect(repin({ ...pinAt(1), removed }, pageOf(chain))).toBeNull();
  });

  test('goes over several pages', () => {
    const current = currentOf(chain[3]!);
    const part = repinWalk(pinAt(1), pageOf(chain.slice(0, 2), { current, more: true }), 60, aikPub);
    expect(part).toMatchObject({ needMore: true, pin: { epoch: 2 } });
    const whole = repinWalk(pinAt(1), pageOf(chain.slice(2)), 61, aikPub, part.pin!);
    expect(whole).toMatchObject({ needMore: false, pin: { epoch: 4, verified: true } });
  });
});
