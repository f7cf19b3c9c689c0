import { describe, expect, test } from 'vitest';
import { type Bytes, b64u, concat, Reader } from '../bytes';
import { aik, aikPub, deviceKeys, deviceV2, otherAikPub, seedOf, xPubOf } from '../doubles/accounts';
import { identities } from '../doubles/chains';
import { SECRET_PROVISION_DATA_MAX } from '../limits';
import type { AnchorBlock } from '../roster/anchor';
import {
  carriedPinBytes,
  carriedPinV2Bytes,
  decodeHeldRoster,
  encodeCarriedPin,
  encodeHeldRoster,
  readCarriedPin,
} from '../roster/carriedPin';
import type { CarriedPin, HeldRoster } from '../roster/rosterTypes';
import {
  buildApprovalQr,
  encodeApprovalCode,
  formatApprovalCode,
  newApprovalSecret,
  parseApprovalCode,
  parseApprovalQr,
} from './approvalCode';
import {
  approverCheckConfirm,
  CARRIED_PINS_BUDGET,
  decodeConfirm,
  encodeConfirm,
  type NewcomerSide,
  newLinkSecret,
  newProvisionEphemeral,
  openKeyFrame,
  type ProvisionKeyPayload,
  type ProvisionRun,
  provisionRunKeys,
  sealKeyFrame,
} from './provisionRun';
import {
  approverCheckHello,
  approverKeyFrame,
  decodeHello,
  decodeOffer,
  encodeOffer,
  newcomerHello,
  newcomerOpenKey,
} from './provisionV1';
import {
  approverCheckHelloV2,
  approverKeyFrameV2,
  buildPairQr,
  decodeKeyPlainV2,
  decodeOfferV2,
  encodeKeyPlainV2,
  encodeOfferV2,
  isPairTicket,
  keyPayloadV2ExtraBytes,
  newcomerHelloV2,
  newcomerOpenKeyV2,
  newPairSecret,
  type PairQr,
  parsePairQr,
  provisionTranscriptV2,
} from './provisionV2';

const hash = xPubOf(1);
const approver = deviceKeys(1);
const newcomer = deviceKeys(2);
const ticket = `p_${'t'.repeat(21)}g`;

const held = (n: number, hkIds: readonly string[] = []): HeldRoster => ({
  aikPub: identities[n]!,
  finalEpoch: n + 1,
  finalHash: hash,
  truncated: true,
  closedByLink: false,
  hkIdsTruncated: false,
  devices: [1, 2]
    .map((device) => deviceV2(device))
    .map(({ sdId, edPub }) => ({ sdId, edPub, addedEpoch: 1, removedEpoch: 0 }))
    .sort((a, b) => Buffer.compare(Buffer.from(a.sdId, 'base64url'), Buffer.from(b.sdId, 'base64url'))),
  hkIds,
});
const hkId = `${'k'.repeat(21)}g`;
const contact: CarriedPin = {
  userId: 'bob',
  aikPub: otherAikPub,
  epoch: 3,
  rosterHash: hash,
  verified: true,
  tampered: true,
  forked: true,
  pendingChange: { fromAikPub: aikPub, linked: true, wasVerified: false },
  heldAiks: [aikPub, identities[2]!],
};
const payload: ProvisionKeyPayload = {
  aikSk: aik,
  own: { epoch: 7, rosterHash: hash },
  pins: [contact, { ...contact, userId: 'cid', heldAiks: [] }],
  burned: [deviceV2(8).sdId, deviceV2(9).sdId],
};
const ownPin: CarriedPin = {
  userId: 'ana',
  aikPub,
  epoch: 7,
  rosterHash: hash,
  verified: false,
  tampered: false,
  heldAiks: [],
  heldRosters: [held(1, [hkId])],
};
const anchor: AnchorBlock = { recPub: hash, anchorAikPub: aikPub, anchor: hash, links: [] };
const payloadV2: ProvisionKeyPayload = {
  ...payload,
  pins: [ownPin, { ...contact, heldRosters: [held(2)] }],
  hkSk: seedOf(101),
  anchor,
};

/** The approver's side (`a`) and the newcomer's side (`n`) of one run. */
function runs(flow: 'code' | 'link' | 'sas' | 'pair', secret: Bytes) {
  const a: ProvisionRun = { flow, userId: 'ana', aSdId: approver.sdId, eph: newProvisionEphemeral(), secret };
  const n: NewcomerSide = {
    ...a,
    eph: newProvisionEphemeral(),
    aPub: a.eph.pub,
    nXPub: newcomer.xPub,
    nEdPub: newcomer.edPub,
    nEdSk: newcomer.edSk,
    label: 'Ana’s new phone',
    platform: 'android',
  };
  const tickets = { ticket: flow === 'pair' ? ticket : '' };
  return { a: { ...a, ...tickets }, n: { ...n, ...tickets } };
}

describe('the identity reaches a new device', () => {
  test('after a typed code', () => {
    const secret = newApprovalSecret();
    const { a, n } = runs('code', parseApprovalCode(formatApprovalCode(encodeApprovalCode(secret)))!);
    const offer = encodeOffer({
      aPub: a.eph.pub,
      aSdId: a.aSdId,
      userId: 'ana',
      aEdPub: approver.edPub,
      aEdSk: approver.edSk,
    });
    expect(decodeOffer(offer, 'ana')).toEqual({ aPub: a.eph.pub, aSdId: a.aSdId, aEdPub: approver.edPub });
    const { data, transcript } = newcomerHello(n);
    const checked = approverCheckHello(a, data)!;
    expect(checked).toMatchObject({ nSdId: newcomer.sdId, transcript, hello: { label: n.label } });
    const { data: keys, confKey } = approverKeyFrame(a, checked.hello, checked.transcript, payload);
    const received = newcomerOpenKey(n, transcript, keys);
    expect(received).toMatchObject({ payload, aikPub });
    expect(approverCheckConfirm(confKey, transcript, received.confirmData)).toBe(true);
    expect(approverCheckConfirm(confKey, transcript.with(0, 9), received.confirmData)).toBe(false);
  });

  test.each([
    ['code', newApprovalSecret],
    ['link', newLinkSecret],
    ['sas', newLinkSecret],
    ['pair', newPairSecret],
  ] as const)('with its hidden key, by version 2 and the flow "%s"', (flow, newSecret) => {
    const secret = newSecret();
    const { a, n } = runs(flow, secret);
    const offer = encodeOfferV2({
      aPub: a.eph.pub,
      aSdId: a.aSdId,
      userId: 'ana',
      aEdPub: approver.edPub,
      aEdSk: approver.edSk,
      secret,
    });
    expect(decodeOfferV2(offer, 'ana', secret)?.aPub).toEqual(a.eph.pub);
    expect(decodeOfferV2(offer, 'ana', newSecret())).toBeNull();
    expect(decodeOfferV2(offer, 'bob', secret)).toBeNull();
    const { frame, transcript } = newcomerHelloV2(n);
    const checked = approverCheckHelloV2(a, frame)!;
    const { data, confKey } = approverKeyFrameV2(a, checked.nPub, checked.transcript, payloadV2, 'ana');
    const received = newcomerOpenKeyV2(n, transcript, data, 'ana');
    expect(received.payload).toEqual(payloadV2);
    expect(approverCheckConfirm(confKey, transcript, received.confirmData)).toBe(true);
  });

  test('never without the secret, nor with a key frame of another run', () => {
    const { a, n } = runs('link', newLinkSecret());
    const stranger = { ...n, secret: newLinkSecret() };
    expect(approverCheckHello(a, newcomerHello(stranger).data)).toBeNull();
    expect(approverCheckHelloV2(a, newcomerHelloV2(stranger).frame)).toBeNull();
    const { transcript } = newcomerHello(n);
    const { data } = approverKeyFrame(a, { nPub: n.eph.pub }, transcript, payload);
    expect(() => newcomerOpenKey(stranger, transcript, data)).toThrow('key frame does not open');
    // A key frame made with the right keys, but without the approver's confirmation.
    const { encKey } = provisionRunKeys({
      ownSk: a.eph.sk,
      peerPub: n.eph.pub,
      secret: a.secret,
      transcript,
    });
    const plain = encodeKeyPlainV2(payloadV2, new Uint8Array(32), 'ana');
    const forged = sealKeyFrame({ encKey, transcript, plain });
    expect(() => newcomerOpenKeyV2(n, transcript, forged, 'ana')).toThrow('approver confirmation');
  });
});

describe('a malformed frame of version 1', () => {
  const { a, n } = runs('link', newLinkSecret());
  const text = (bytes: Uint8Array) => b64u(bytes);
  const bytesOf = (data: string) => new Uint8Array(Buffer.from(data, 'base64url'));
  const hello = bytesOf(newcomerHello(n).data);
  const offer = bytesOf(
    encodeOffer({
      aPub: a.eph.pub,
      aSdId: a.aSdId,
      userId: 'ana',
      aEdPub: approver.edPub,
      aEdSk: approver.edSk,
    }),
  );
  const { edPub } = deviceKeys(3);

  test.each<[string, () => unknown]>([
    ['frame shape', () => decodeHello('')],
    ['frame shape', () => decodeHello('A'.repeat(SECRET_PROVISION_DATA_MAX + 1))],
    ['frame not base64url', () => decodeHello('AB')],
    ['frame version', () => decodeHello(text(hello.with(0, 2)))],
    ['hello', () => decodeHello(text(hello.slice(0, 195)))],
    ['hello length', () => decodeHello(text(hello.slice(0, -1)))],
    ['hello label', () => decodeHello(text(hello.with(99, 0)))],
    ['offer', () => decodeOffer(text(concat(offer, offer)), 'ana')],
    ['offer', () => decodeOffer(text(offer.slice(0, -1)), 'ana')],
    ['offer sdId', () => decodeOffer(text(offer.with(33, offer[33]! ^ 1)), 'ana')],
    ['offer signature', () => decodeOffer(text(offer), 'bob')],
    [
      'offer sdId',
      () =>
        encodeOffer({ aPub: a.eph.pub, aSdId: a.aSdId, userId: 'ana', aEdPub: edPub, aEdSk: approver.edSk }),
    ],
    ['device key mismatch', () => newcomerHello({ ...n, nEdPub: edPub })],
    ['secret length', () => newcomerHello({ ...n, secret: newApprovalSecret() })],
    ['flow', () => newcomerHello({ ...n, flow: 'pair' })],
    ['X25519 key', () => newcomerHello({ ...n, aPub: new Uint8Array(32) })],
    [
      'key frame',
      () => openKeyFrame({ encKey: seedOf(1), transcript: hello, data: text(new Uint8Array(28).fill(4)) }),
    ],
    [
      'key frame does not open',
      () => openKeyFrame({ encKey: seedOf(1), transcript: hello, data: text(new Uint8Array(29).fill(4)) }),
    ],
    ['confirm', () => decodeConfirm(encodeConfirm(new Uint8Array(31)))],
  ])('is refused with "%s"', (message, step) => {
    expect(step).toThrow(new RegExp(`^${message}$`));
  });
});

test('a ticket belongs to a pair run, and to no other', () => {
  const { n } = runs('code', newApprovalSecret());
  const transcript = (changes: object) => provisionTranscriptV2({ ...n, nPub: n.eph.pub, ...changes });
  expect([...transcript({}).slice(-2)]).toEqual([0, 0]);
  for (const changes of [{ ticket }, { flow: 'pair' }, { ticket: undefined }]) {
    expect(() => transcript(changes)).toThrow('ticket');
  }
  expect(transcript({ flow: 'pair', ticket }).length).toBe(transcript({}).length + 24);
  const others = [ticket.slice(1), `${ticket}A`, ticket.toUpperCase(), `${ticket.slice(0, -1)}h`, 5];
  expect([ticket, ...others].map(isPairTicket)).toEqual([true, ...others.map(() => false)]);
});

describe('approval and pairing codes', () => {
  const secret = Uint8Array.from({ length: 10 }, (_, i) => i * 28);

  test('are read however they are typed', () => {
    const code = encodeApprovalCode(secret);
    expect(encodeApprovalCode(new Uint8Array(10))).toBe('0'.repeat(16));
    expect(
      formatApprovalCode(code)
        .split('-')
        .map((group) => group.length),
    ).toEqual([4, 4, 4, 4]);
    const typed = code.toLowerCase().replaceAll('0', 'O').replaceAll('1', 'i');
    expect(parseApprovalCode(` ${typed.slice(0, 5)} - ${typed.slice(5)}`)).toEqual(secret);
    const bad = [code.slice(1), `${code}0`, `U${code.slice(1)}`, code + ' '.repeat(49), 7];
    expect(bad.map(parseApprovalCode)).toEqual(bad.map(() => null));
  });

  test('travel as QR codes', () => {
    const approval = { userId: 'ana', sdId: newcomer.sdId, secret };
    const qr = buildApprovalQr(approval);
    expect(parseApprovalQr(qr)).toEqual(approval);
    expect(parseApprovalQr(qr.replace('}', ',"x":1}'))).toEqual(approval);
    expect([qr.replace(':1', ':"1"'), qr.replace('approve', 'pair'), '7'].map(parseApprovalQr)).toEqual([
      null,
      null,
      null,
    ]);
    const pair: PairQr = {
      userId: 'ana',
      aSdId: approver.sdId,
      aPub: approver.xPub,
      ticket,
      secret: seedOf(7),
    };
    const pairQr = buildPairQr(pair);
    expect(parsePairQr(pairQr, 'ana')).toEqual(pair);
    const short = buildPairQr({ ...pair, secret: new Uint8Array(31) });
    const weak = buildPairQr({ ...pair, aPub: new Uint8Array(32) });
    const others = [pairQr.replace('}', ',"x":1}'), pairQr.replace(':1', ':2'), short, weak, ''];
    expect(others.map((text) => parsePairQr(text, 'ana'))).toEqual(others.map(() => null));
    expect(parsePairQr(pairQr, 'bob')).toBeNull();
  });
});

describe('a carried pin', () => {
  const read = (bytes: Uint8Array) => readCarriedPin(new Reader(bytes, 'bad-provision'));

  test('keeps the latest of the older identities, and has the computed length', () => {
    const many = { ...contact, heldAiks: [...Array(9).fill(aikPub), identities[2]!] };
    for (const pin of [contact, many, ownPin]) {
      expect(encodeCarriedPin(pin).length).toBe(carriedPinBytes(pin));
    }
    expect(read(encodeCarriedPin(many)).heldAiks).toEqual(many.heldAiks.slice(-8));
    const flagsAt = 2 + 3 + 32 + 4 + 32;
    const bytes = encodeCarriedPin({ ...contact, tampered: false });
    expect(bytes[flagsAt]).toBe(1 + 2 + 4 + 8 + 32);
    for (const flags of [32, 8, 16, 64]) expect(() => read(bytes.with(flagsAt, flags))).toThrow('pin flags');
  });

  test('brings older rosters along, sorted and without a contact’s hidden keys', () => {
    const roster = held(1, [hkId]);
    expect(decodeHeldRoster(encodeHeldRoster({ ...roster, devices: roster.devices.toReversed() }))).toEqual(
      roster,
    );
    const bytes = encodeHeldRoster(roster);
    expect(() => decodeHeldRoster(bytes.with(68, 8))).toThrow('held roster flags');
    const unsorted = new Uint8Array(bytes);
    unsorted.set(bytes.slice(70, 126), 126);
    unsorted.set(bytes.slice(126, 182), 70);
    expect(() => decodeHeldRoster(unsorted)).toThrow('held order');

    const heldRosters = [held(0), held(1, [hkId]), held(2)];
    const pins = [{ ...contact, heldRosters }];
    const carry = (changes: Partial<ProvisionKeyPayload>) =>
      encodeKeyPlainV2({ ...payloadV2, ...changes }, new Uint8Array(32), 'ana');
    const [carried] = decodeKeyPlainV2(carry({ pins }), 'ana').payload.pins;
    expect(carried!.heldRosters).toEqual([held(1), held(2)]);
    expect(carriedPinV2Bytes(pins[0]!)).toBe(carriedPinBytes(contact) + 1 + 2 * (71 + 2 * 56) + 16);
    expect(() =>
      decodeKeyPlainV2(encodeKeyPlainV2({ ...payloadV2, pins }, new Uint8Array(32), 'bob'), 'ana'),
    ).toThrow('a contact held roster carries hkIds');
    expect(() => decodeKeyPlainV2(carry({ own: { epoch: 8, rosterHash: hash } }), 'ana')).toThrow('own pin');
    expect(() => carry({ pins: [contact, contact] })).toThrow('pin userId');
  });

  test('fits into the key frame as long as the budget holds', () => {
    expect(CARRIED_PINS_BUDGET).toBe(23_419);
    const { a, n } = runs('link', newLinkSecret());
    const { transcript } = newcomerHello(n);
    const links = Array(16).fill({
      fromAikPub: aikPub,
      toAikPub: aikPub,
      toRosterHash: hash,
      linkSig: 'A'.repeat(86),
    });
    const full = { ...anchor, links };
    let room = CARRIED_PINS_BUDGET - keyPayloadV2ExtraBytes(full);
    const pins: CarriedPin[] = [];
    for (let i = 0; room > 0; i++) {
      const pin = { ...contact, userId: `user ${i}` };
      // The last pin's user id is padded to fill the rest of the budget.
      const spare = room - 2 * carriedPinV2Bytes(pin);
      const name =
        spare < 0
          ? pin.userId.padEnd(Math.min(128, room - carriedPinV2Bytes({ ...pin, userId: '' })), 'x')
          : pin.userId;
      const sized = { ...pin, userId: name };
      if (carriedPinV2Bytes(sized) > room) break;
      pins.push(sized);
      room -= carriedPinV2Bytes(sized);
    }
    const burned = Array.from({ length: 70 }, (_, i) => deviceV2(i + 1).sdId);
    const large = { ...payloadV2, pins, burned: [...burned, burned[0]!], anchor: full };
    const { data } = approverKeyFrameV2(a, n.eph.pub, transcript, large, 'ana');
    expect(data.length).toBeGreaterThan(SECRET_PROVISION_DATA_MAX - 300);
    expect(newcomerOpenKeyV2(n, transcript, data, 'ana').payload.burned).toEqual(burned.slice(-64));
  });
});
