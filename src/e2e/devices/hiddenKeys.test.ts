/*
 * Seals wraps, key seals and bundles with fixed test keys, then opens them as intended and again
 * with an input changed. The cases share accounts and roster chains from the doubles, and a number
 * such as 101 picks the matching secret and public key in `seedOf` and `xPubOf`. Sealing reports
 * bad input by throwing, while the openers return null or a result with `ok: false`, and the
 * assertions keep these two ways of failing apart.
 */
import { describe, expect, test } from 'vitest';
import { concat, utf8 } from '../bytes';
import {
  aikPub,
  deviceKeys,
  deviceV2,
  headOfV2,
  recoveryOf,
  seedOf,
  startV2,
  xPubOf,
} from '../doubles/accounts';
import { chainOf, identities, linkedAfter, linkTo, seedFor } from '../doubles/chains';
import type { AnchorBlock } from '../roster/anchor';
import { walkLinks } from '../roster/anchor';
import type { SecretRosterV2 } from '../roster/rosterTypes';
import { hkIdOf } from '../roster/rosterV2';
import {
  entryDerives,
  isHkBundleShape,
  isHkWrapShape,
  isKeySealShape,
  type KeySealContents,
  type KeySealHead,
  openHkBundleEntries,
  openHkWrap,
  openKeySeal,
  sealHkBundle,
  sealHkWrap,
  sealKeySeal,
} from './hiddenKeys';

/**
 * Twenty-two base64url characters carry the 16 bytes of a message uuid.
 */
const uuid = 'A'.repeat(22);
const hkId = (n: number) => hkIdOf(xPubOf(n));

test('a wrap opens for its message, owner and hidden key alone', () => {
  const wrap = sealHkWrap(seedOf(9), 'ana', uuid, 1, 'bob', xPubOf(101));
  expect(isHkWrapShape(wrap)).toBe(true);
  expect(openHkWrap(wrap, 'ana', uuid, 1, 'bob', seedOf(101))).toEqual(seedOf(9));
  // Each line changes one input: the owner, the edit number, the uuid, the secret, or the text
  // itself. The uuid ending in Q is still well-formed, because the four low bits of that last
  // character, which fall outside the 16 bytes, are zero. It is refused for being another uuid,
  // not for bad encoding.
  expect([
    openHkWrap(wrap, 'ana', uuid, 1, 'ana', seedOf(101)),
    openHkWrap(wrap, 'ana', uuid, 2, 'bob', seedOf(101)),
    openHkWrap(wrap, 'ana', `${'A'.repeat(21)}Q`, 1, 'bob', seedOf(101)),
    openHkWrap(wrap, 'ana', uuid, 1, 'bob', seedOf(102)),
    openHkWrap(wrap.slice(1), 'ana', uuid, 1, 'bob', seedOf(101)),
  ]).toEqual([null, null, null, null, null]);
  expect(() => sealHkWrap(seedOf(9), 'ana', uuid, 1, '', xPubOf(101))).toThrow('HK wrap ids');
  expect(() => sealHkWrap(new Uint8Array(31), 'ana', uuid, 1, 'bob', xPubOf(101))).toThrow('CK length');
});

describe('a key seal', () => {
  // `linked` follows a roster with recovery, so its seals need an anchor. `bare` follows one
  // without, so its seals must not have one.
  const withRecovery = chainOf(startV2, { recovery: recoveryOf(120, 2) })[1]!;
  const linked = linkedAfter(withRecovery);
  const bare = linkedAfter(startV2);
  const link = {
    fromAikPub: aikPub,
    toAikPub: linked.aikPub,
    toRosterHash: headOfV2(linked).hash,
    linkSig: linkTo(linked).link,
  };
  const anchor: AnchorBlock = {
    recPub: xPubOf(120),
    anchorAikPub: aikPub,
    anchor: xPubOf(1),
    links: [link],
  };
  const aikSk = new Uint8Array(seedFor(linked.aikPub));
  // Hidden key 111 belongs to both the `linked` and the `bare` roster, while `startV2` has 101. A
  // seal with the wrong one of the two is a "bad-key" case below.
  const hkSk = seedOf(111);
  const sealFor = (head: SecretRosterV2, contents: KeySealContents, device = 1) => {
    const { userId, epoch, hk } = head;
    const bind = { userId, aikPub: head.aikPub, epoch, hkId: hkIdOf(hk!.hkPub), sdId: deviceV2(device).sdId };
    return sealKeySeal(bind, deviceV2(device).xPub, contents);
  };
  const open = (seal: string, head: KeySealHead, device = 1) =>
    openKeySeal(seal, head, deviceV2(device).sdId, deviceKeys(device).xSk);

  test('brings a device the secrets of the roster that lists it', () => {
    // The four cases set the flags byte to 3, 2, 1 and 0 in turn, so each combination of the
    // optional parts makes the round trip.
    for (const [head, contents] of [
      [linked, { aikSk, hkSk, anchor }],
      [linked, { hkSk, anchor }],
      [bare, { aikSk, hkSk }],
      [startV2, { hkSk: seedOf(101) }],
    ] as const) {
      const seal = sealFor(head, contents);
      expect(isKeySealShape(seal)).toBe(true);
      expect(open(seal, head)).toEqual({ ok: true, contents });
    }
  });

  const plain = sealFor(startV2, { hkSk: seedOf(101) });
  // The "bad-key" seals are bound to the same user, identity, epoch and hidden key id as the head
  // they are opened with, so the box opens and only the check of the contents can refuse them.
  // `restoredStart` can be changed after sealing because it is not part of the binding.
  test.each<[string, string, string, KeySealHead, number?]>([
    ['shape', 'a text of another length', plain.slice(0, -4), startV2],
    ['shape', 'a head without a hidden key', plain, { ...startV2, hk: null }],
    ['no-open', 'another device', plain, startV2, 2],
    ['no-open', 'another epoch', plain, { ...startV2, epoch: 2 }],
    ['bad-key', 'another hidden key', sealFor(startV2, { hkSk }), startV2],
    ['bad-key', 'an identity that no link started', sealFor(startV2, { aikSk, hkSk: seedOf(101) }), startV2],
    ['bad-key', 'a restored identity', sealFor(bare, { aikSk, hkSk }), { ...bare, restoredStart: true }],
    ['bad-key', 'another identity', sealFor(bare, { aikSk: seedOf(5), hkSk }), bare],
    ['bad-key', 'an anchor without recovery', sealFor(bare, { hkSk, anchor }), bare],
    ['bad-key', 'recovery without an anchor', sealFor(linked, { hkSk }), linked],
    [
      'bad-key',
      'an anchor that leads elsewhere',
      sealFor(linked, { hkSk, anchor: { ...anchor, links: [] } }),
      linked,
    ],
  ])('is refused with "%s" for %s', (reason, _what, seal, head, device) => {
    expect(open(seal, head, device)).toEqual({ ok: false, reason });
  });

  test('follows links only where each continues the one before', () => {
    expect(walkLinks('ana', aikPub, [])).toBe(aikPub);
    expect(walkLinks('ana', aikPub, [link])).toBe(linked.aikPub);
    expect(walkLinks('bob', aikPub, [link])).toBeNull();
    expect(walkLinks('ana', identities[2]!, [link])).toBeNull();
    // Seventeen links are over the limit, and encoding the anchor throws before anything is
    // sealed.
    const tooMany = { ...anchor, links: Array(17).fill(link) };
    expect(() => sealFor(linked, { hkSk, anchor: tooMany })).toThrow('too many links');
  });
});

describe('a bundle', () => {
  const maker = deviceV2(1).sdId;
  const entries = [101, 102].map((n) => ({ hkId: hkId(n), sk: seedOf(n) }));
  const bundle = sealHkBundle(entries, 'ana', xPubOf(103), maker);

  test('hands older hidden keys to whoever holds the new one', () => {
    expect(isHkBundleShape(bundle)).toBe(true);
    expect(openHkBundleEntries(bundle, 'ana', seedOf(103), maker)).toEqual({ ok: true, entries });
    expect(openHkBundleEntries(bundle, 'ana', seedOf(103), deviceV2(2).sdId)).toEqual({ ok: false });
    expect(openHkBundleEntries(bundle, 'ana', seedOf(102), maker)).toEqual({ ok: false });
    expect(entries.map(entryDerives)).toEqual([true, true]);
    // A secret of the wrong length makes the answer false instead of throwing.
    expect(entryDerives({ hkId: hkId(101), sk: new Uint8Array(31) })).toBe(false);
  });

  test('carries each older key once, and up to 2048', () => {
    // Each id is built by hand from 2 + 12 + 2 bytes, with `n` in the last two, so 2049 distinct
    // ids need no key derivation. All share one secret, which sealing permits because it looks for
    // repeated ids only.
    const many = Array.from({ length: 2049 }, (_, n) => ({
      hkId: Buffer.from(concat(utf8('id'), new Uint8Array(12), Uint8Array.of(n >> 8, n))).toString(
        'base64url',
      ),
      sk: seedOf(1),
    }));
    const seal = (list: typeof entries) => sealHkBundle(list, 'ana', xPubOf(103), maker);
    const full = seal(many.slice(1));
    // 2048 entries of 16 + 32 bytes and the 2-byte count make 98,306 bytes. With 61 bytes of box
    // overhead that is 98,367, or 131,156 base64url characters.
    expect([full.length, isHkBundleShape(full)]).toEqual([131_156, true]);
    // Refused are no entries, one too many, a repeated id, and the very key that the bundle is
    // sealed to.
    for (const [list, message] of [
      [[], 'bundle entry count'],
      [many, 'bundle entry count'],
      [[...entries, entries[0]!], 'bundle entry'],
      [[{ hkId: hkId(103), sk: seedOf(103) }], 'bundle entry'],
    ] as const) {
      expect(() => seal([...list])).toThrow(message);
    }
  });
});
