import { expect, test } from 'vitest';
import { aikPub, deviceV2, startV2, successorOf, xPubOf } from '../doubles/accounts';
import { chainOf, currentOf, identities, linkedAfter, linkTo, pageOf, serverOf } from '../doubles/chains';
import { askAfter, pinAsk, pinSendView } from './pin';
import { applyRosterPage } from './rosterPage';
import type { RosterAsk, RosterEvent, RosterPage, RosterPin, SecretRosterV2 } from './rosterTypes';

type Server = (ask: RosterAsk) => RosterPage;
const apply = (pin: RosterPin | null, page: RosterPage) => applyRosterPage(pin, page, 50, 'ana');

/** Requests further pages for as long as the results ask for them. */
function follow(from: RosterPin, server: Server, rounds = 20) {
  let pin = from;
  const events: RosterEvent[] = [];
  let ask: RosterAsk | undefined = pinAsk(from);
  for (let round = 0; ask; round++) {
    if (round === rounds) throw new Error('the walk does not end');
    const result = apply(pin, server(ask));
    events.push(...result.events);
    pin = result.pin!;
    ask = result.needMore ? (result.ask ?? askAfter(pin)) : undefined;
  }
  return { pin, events, kinds: events.map((event) => event.kind) };
}

const [, second, third] = identities as [string, string, string];
const first = chainOf(startV2, { devices: [deviceV2(1), deviceV2(2, 2, 2)] });
const pinned = apply(null, pageOf(first)).pin!;
const kept = [{ ...deviceV2(1), addedEpoch: 1 }];
const oneReset = chainOf(linkedAfter(first[1]!, { devices: kept }), {});
const twoResets = [first, oneReset, chainOf(linkedAfter(oneReset[1]!), {}, {}, {})];

test('a contact’s reset is followed without a question when the old identity vouched for it', () => {
  const { pin, events } = follow(pinned, serverOf([first, oneReset]));
  expect(pin).toMatchObject({
    aikPub: second,
    epoch: 2,
    verified: false,
    vouched: { fromAikPub: aikPub, at: 50 },
    heldAiks: [{ aikPub, epoch: 2 }],
    heldRosters: [{ aikPub, closedByLink: true }],
  });
  expect(pin).not.toHaveProperty('pendingChange');
  expect(events).toEqual([{ kind: 'reset', fromAikPub: aikPub, linked: true, quiet: true }]);
});

test.each([1, 16])(
  'several resets are followed in pages of %i, and senders leave out lost devices',
  (size) => {
    const server = serverOf(twoResets, size);
    const views: string[] = [];
    const watched = (ask: RosterAsk) => {
      views.push(JSON.stringify(ask));
      return server(ask);
    };
    const { pin } = follow(pinned, watched);
    expect(pin).toMatchObject({ aikPub: third, epoch: 4, heldAiks: [{ aikPub }, { aikPub: second }] });
    expect(new Set(views).size).toBe(views.length);
    const halfway = follow(pinned, (ask) =>
      ask.aikPub === third ? { ...server(ask), entries: [] } : server(ask),
    );
    expect(halfway.pin.aikPub).toBe(aikPub);
    expect(pinSendView(halfway.pin)).toEqual({
      dropped: new Set([deviceV2(2).sdId]),
      hkPub: oneReset[0]!.hk!.hkPub,
    });
  },
);

test('of a contact that changed keys often, the last identities are remembered', () => {
  const heldAiks = Array.from({ length: 16 }, (_, i) => ({
    aikPub: xPubOf(i + 1),
    epoch: 1,
    rosterHash: '',
  }));
  const { pin } = follow({ ...pinned, heldAiks }, serverOf([first, oneReset]));
  const later = follow(pin, serverOf(twoResets)).pin;
  expect(later.heldAiks.slice(-2)).toMatchObject([{ aikPub }, { aikPub: second }]);
});

test('a start that names a later head fetches the old chain first, and waits when that does not grow', () => {
  const grown = [...first, successorOf(first[1]!)];
  const reset = [linkedAfter(grown[2]!)];
  const server = serverOf([grown, reset]);
  const walking = apply(pinned, { ...server({ aikPub, sinceEpoch: 2 }), entries: [] }).pin!;
  expect(follow(walking, server).pin).toMatchObject({ aikPub: second, heldAiks: [{ aikPub, epoch: 3 }] });
  const withheld = follow(walking, (ask) =>
    ask.aikPub === aikPub ? { ...server(ask), entries: [] } : server(ask),
  );
  expect(withheld.pin).toMatchObject({ aikPub, side: { needPrev: 2 } });
  const promised = apply(withheld.pin, { ...server({ aikPub, sinceEpoch: 2 }), entries: [], more: true });
  expect(promised.events).toEqual([{ kind: 'tampered', reason: 'no-chain' }]);
});

const withLink =
  (server: Server, at: number, link: string): Server =>
  (ask) => {
    const page = server(ask);
    const from = identities[at]!;
    return { ...page, links: page.links!.map((one) => (one.fromAikPub === from ? { ...one, link } : one)) };
  };

test('a link that does not hold leaves the change to the person', () => {
  const forged = linkTo(twoResets[2]![0]!).link;
  const atOnce = follow(pinned, withLink(serverOf([first, oneReset]), 0, forged));
  expect(atOnce.pin).toMatchObject({ aikPub: second, pendingChange: { fromAikPub: aikPub, linked: false } });
  const threeResets = [...twoResets, [linkedAfter(twoResets[2]!.at(-1)!)]];
  const later = follow(pinned, withLink(serverOf(threeResets), 2, forged));
  expect(later.pin).toMatchObject({ aikPub: identities[3], pendingChange: { fromAikPub: aikPub } });
  expect(later.pin.heldAiks.map((held) => held.aikPub)).toEqual([second, aikPub]);
});

test('an ended walk begins once more, and arrives when the links are right by then', () => {
  let asked = 0;
  const server = serverOf(twoResets);
  const broken = withLink(server, 1, linkTo(oneReset[0]!).link);
  // The pinned chain is requested a second time when the walk restarts.
  const { pin } = follow(pinned, (ask) => {
    if (ask.aikPub === aikPub) asked++;
    return (asked < 2 ? broken : server)(ask);
  });
  expect(pin).toMatchObject({ aikPub: third, vouched: { fromAikPub: aikPub } });
});

test('a walk is given up when the server goes back, or a start breaks the rules', () => {
  const givenUp = (reset: SecretRosterV2) => follow(pinned, serverOf([first, [reset]]));
  expect(givenUp(linkedAfter(first[0]!)).events).toEqual([{ kind: 'tampered', reason: 'rollback' }]);
  const newcomer = givenUp(linkedAfter(first[1]!, { devices: [deviceV2(3)] }));
  expect(newcomer.events).toEqual([{ kind: 'tampered', reason: 'bad-chain' }]);
  expect(newcomer.pin).not.toHaveProperty('side');
  const server = serverOf(twoResets);
  const halfway = follow(pinned, (ask) =>
    ask.aikPub === third ? { ...server(ask), entries: [] } : server(ask),
  );
  expect(apply(halfway.pin, pageOf(first)).events).toEqual([{ kind: 'tampered', reason: 'rollback' }]);
});

test('another head than the walked one makes the walk wait', () => {
  const server = serverOf([first, oneReset]);
  const { pin, kinds } = follow(pinned, (ask) => {
    const page = server(ask);
    return { ...page, current: { ...currentOf(oneReset[1]!), hash: xPubOf(1) } };
  });
  expect([pin.aikPub, pin.side!.chain!.epoch, kinds]).toEqual([aikPub, 2, []]);
});

test('the account’s own pin never walks sideways', () => {
  const walking = apply(pinned, serverOf([first, oneReset])({ aikPub, sinceEpoch: 2 })).pin!;
  expect(walking.side).toBeDefined();
  const { pin } = applyRosterPage(walking, pageOf(oneReset), 50, 'ana', undefined, { quiet: false });
  expect(pin).toMatchObject({ aikPub: second, pendingChange: { fromAikPub: aikPub } });
});
