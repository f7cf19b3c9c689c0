// The hidden key is an account's own key, which only its devices hold. Messages are wrapped to it as well, so that
// a device that joins later can read them. It reaches a device in a key seal, and older ones come in bundles.
import { randomBytes } from '../../platform/crypto/crypto';
import { x25519Public } from '../../platform/crypto/curves';
import { type Bytes, b64u, concat, fromB64, lp, Reader, u32be, wipe } from '../bytes';
import { demand, orNull } from '../errors';
import { aikPubOf, SECRET_KEY_BYTES } from '../keys';
import { isSecretUserId } from '../labels';
import {
  SEALED_BOX_OVERHEAD,
  SECRET_ANCHOR_BLOCK_MAX_BYTES,
  SECRET_HK_BUNDLE_KEYS_MAX,
  SECRET_HK_BUNDLE_MAX_BYTES,
  SECRET_HK_ID_BYTES,
  SECRET_KEY_SEAL_MAX_BYTES,
  SECRET_LINK_BYTES,
  SECRET_LINKS_MAX,
  SECRET_SDID_BYTES,
  SECRET_UUID_BYTES,
} from '../limits';
import { type AnchorBlock, encodeAnchorBlock, readAnchorBlock, walkLinks } from '../roster/anchor';
import type { SecretRosterV2 } from '../roster/rosterTypes';
import { hkIdOf } from '../roster/rosterV2';
import type { SealOptions } from '../sealedBox';
import {
  boxOf,
  demandCk,
  isKeyWrap,
  openBound,
  type SealFormat,
  sealBound,
  unwrapKey,
  wrapKey,
} from '../sealedBoxLp';

export const HK_WRAP_VERSION = 5;
export const KEY_SEAL_VERSION = 6;
export const HK_BUNDLE_VERSION = 7;
export const CTX_HKWRAP_INFO = 'rozerivu-secret-hkwrap-v1';
export const CTX_HKWRAP_AAD = 'pq-shkwrap-v1';
export const CTX_KEYSEAL_INFO = 'rozerivu-secret-keyseal-v1';
export const CTX_KEYSEAL_AAD = 'pq-skeyseal-v1';
export const CTX_HKBUNDLE_INFO = 'rozerivu-secret-hkbundle-v1';
export const CTX_HKBUNDLE_AAD = 'pq-shkbundle-v1';

const HK_WRAP: SealFormat = {
  version: HK_WRAP_VERSION,
  infoLabel: CTX_HKWRAP_INFO,
  aadLabel: CTX_HKWRAP_AAD,
};
const KEY_SEAL: SealFormat = {
  version: KEY_SEAL_VERSION,
  infoLabel: CTX_KEYSEAL_INFO,
  aadLabel: CTX_KEYSEAL_AAD,
};
const HK_BUNDLE: SealFormat = {
  version: HK_BUNDLE_VERSION,
  infoLabel: CTX_HKBUNDLE_INFO,
  aadLabel: CTX_HKBUNDLE_AAD,
};

export const generateHk = (): Bytes => randomBytes(SECRET_KEY_BYTES);

/**
 * Throws unless the secret has the full key length. The openers below call it inside `orNull`, so
 * there a bad secret counts as a failed open.
 */
export function hkFromSecret(hkSk: Uint8Array): { hkPub: string; hkId: string } {
  demand(hkSk.length === SECRET_KEY_BYTES, 'bad-input', 'HK length');
  const pub = x25519Public(hkSk);
  return { hkPub: b64u(pub), hkId: hkIdOf(pub) };
}

// Wraps of message keys.

/** The key of one version of a message, sealed to the hidden key of `userId`. */
export interface HkWrap {
  readonly userId: string;
  readonly hkId: string;
  readonly wrap: string;
}

/**
 * The context that a wrap is tied to. Sealing and opening must build the same bytes in the same
 * order, or the wrap does not open. The uuid and key id are decoded to a fixed length, and only
 * the user ids, which vary in length, go through `lp`.
 */
const hkWrapBind = (fromUserId: string, uuid: string, editSeq: number, ownerUserId: string, hkId: string) =>
  concat(
    lp(fromUserId),
    fromB64(uuid, SECRET_UUID_BYTES, 'uuid'),
    u32be(editSeq),
    lp(ownerUserId),
    fromB64(hkId, SECRET_HK_ID_BYTES, 'hkId'),
  );

export function sealHkWrap(
  ck: Uint8Array,
  fromUserId: string,
  uuid: string,
  editSeq: number,
  ownerUserId: string,
  hkPub: string,
  options?: SealOptions,
): string {
  demandCk(ck);
  const recipient = fromB64(hkPub, 32, 'hkPub');
  demand(isSecretUserId(fromUserId) && isSecretUserId(ownerUserId), 'bad-input', 'HK wrap ids');
  // The key id is derived from the recipient key itself, so the binding cannot name a different
  // hidden key from the one that can open the wrap.
  const bind = hkWrapBind(fromUserId, uuid, editSeq, ownerUserId, hkIdOf(recipient));
  return wrapKey(HK_WRAP, { bind, recipientPub: recipient, ck }, options);
}

export const isHkWrapShape = (text: unknown): text is string => isKeyWrap(HK_WRAP, text);

/**
 * Derives the key id from the secret, as sealing does from the public key. Null covers a malformed
 * wrap as well as one made for another message, edit, owner or key.
 */
export const openHkWrap = (
  wrap: string,
  fromUserId: string,
  uuid: string,
  editSeq: number,
  ownerUserId: string,
  hkSk: Uint8Array,
): Bytes | null =>
  orNull(() => {
    const bind = hkWrapBind(fromUserId, uuid, editSeq, ownerUserId, hkFromSecret(hkSk).hkId);
    return unwrapKey(HK_WRAP, { bind, wrap, secretKey: hkSk });
  });

// Key seals.

/** What a key seal is bound to: the roster that introduced the hidden key, and the device that the seal is for. */
export interface KeySealBind {
  readonly userId: string;
  readonly aikPub: string;
  readonly epoch: number;
  readonly hkId: string;
  readonly sdId: string;
}

export interface KeySealContents {
  /** The identity's secret key. Only the seals of a linked identity's first roster carry it. */
  readonly aikSk?: Bytes;
  readonly hkSk: Bytes;
  /**
   * Goes with a roster that has recovery, and only with such a roster: `openKeySeal` refuses
   * either one without the other, though sealing does not compare them.
   */
  readonly anchor?: AnchorBlock;
}

/** The account's own roster of the seal's epoch, against which the contents are checked. */
export type KeySealHead = Pick<
  SecretRosterV2,
  'userId' | 'aikPub' | 'epoch' | 'hk' | 'linkedStart' | 'restoredStart' | 'recovery'
>;

/**
 * Bits of the first plaintext byte, which tell the reader which optional parts follow. A seal with
 * both has the value 3.
 */
const AIK_FLAG = 1;
const ANCHOR_FLAG = 2;

const keySealBytes = ({ userId, aikPub, epoch, hkId, sdId }: KeySealBind): Bytes =>
  concat(
    lp(userId),
    fromB64(aikPub, 32, 'aikPub'),
    u32be(epoch),
    fromB64(hkId, SECRET_HK_ID_BYTES, 'hkId'),
    fromB64(sdId, SECRET_SDID_BYTES, 'sdId'),
  );

export function sealKeySeal(
  bind: KeySealBind,
  xPub: string,
  { aikSk, hkSk, anchor }: KeySealContents,
  options?: SealOptions,
): string {
  // An absent `aikSk` passes, but an empty array does not, since it is an object and its length is
  // checked.
  const sound = [hkSk, aikSk].every((secret) => !secret || secret.length === SECRET_KEY_BYTES);
  demand(sound, 'bad-input', 'key seal secret length');
  const anchorBytes = anchor && encodeAnchorBlock(anchor);
  demand(isSecretUserId(bind.userId), 'bad-input', 'userId');
  const [boundTo, recipient] = [keySealBytes(bind), fromB64(xPub, 32, 'xPub')];
  const flags = (aikSk ? AIK_FLAG : 0) | (anchor ? ANCHOR_FLAG : 0);
  // `readKeySeal` reads the parts back in this order. The input checks come before this line, so
  // bad input throws before the secrets are joined into a further copy.
  const plain = concat(
    Uint8Array.of(flags),
    aikSk ?? new Uint8Array(),
    hkSk,
    anchorBytes ?? new Uint8Array(),
  );
  // The joined plaintext is wiped even when sealing throws. The caller's own `hkSk` and `aikSk`
  // are left as they are.
  try {
    return b64u(sealBound(KEY_SEAL, { bind: boundTo, recipientPub: recipient, plain }, options));
  } finally {
    wipe(plain);
  }
}

/** Plaintext lengths of a key seal without an anchor: the flags, and one key or two. */
const SEAL_BARE = [1 + SECRET_KEY_BYTES, 1 + 2 * SECRET_KEY_BYTES];
/**
 * Size of an anchor block without links: the largest block less the links that fill it.
 */
const ANCHOR_BARE_BYTES = SECRET_ANCHOR_BLOCK_MAX_BYTES - SECRET_LINKS_MAX * SECRET_LINK_BYTES;

/**
 * Judges a seal by its length alone. Without the box overhead, the plaintext must be 33 or 65
 * bytes, or one of these plus a link-free anchor and a whole number of links. For a text that
 * gives no box the length comes out negative, so nothing fits and the result is null.
 */
function keySealBox(seal: unknown): Bytes | null {
  const box = boxOf(KEY_SEAL, seal, SECRET_KEY_SEAL_MAX_BYTES);
  const length = (box?.length ?? 0) - SEALED_BOX_OVERHEAD;
  const fits = SEAL_BARE.some((bare) => {
    const links = length - bare - ANCHOR_BARE_BYTES;
    return length === bare || (links >= 0 && links % SECRET_LINK_BYTES === 0);
  });
  return fits ? box : null;
}

export const isKeySealShape = (seal: unknown): seal is string => keySealBox(seal) !== null;

export type KeySealResult =
  | { readonly ok: true; readonly contents: KeySealContents }
  | { readonly ok: false; readonly reason: 'shape' | 'no-open' | 'bad-key' };

/**
 * Reports the first stage that fails. "shape" comes before any decryption, and also when the head
 * has no hidden key. "no-open" means that the device key or something in the binding differs.
 * "bad-key" means that the box opened but its contents do not parse or do not agree with the
 * roster.
 */
export function openKeySeal(seal: string, head: KeySealHead, sdId: string, xSk: Uint8Array): KeySealResult {
  const box = keySealBox(seal);
  if (!box || !head.hk) return { ok: false, reason: 'shape' };
  const { userId, aikPub, epoch, hk } = head;
  const plain = orNull(() => {
    const bind = keySealBytes({ userId, aikPub, epoch, hkId: hkIdOf(hk.hkPub), sdId });
    return openBound(KEY_SEAL, { bind, box, secretKey: xSk });
  });
  if (!plain) return { ok: false, reason: 'no-open' };
  const contents = orNull(() => readKeySeal(plain, head));
  // Must come after `readKeySeal`, which looks at the secrets in place. It runs for refused
  // contents too.
  wipe(plain);
  return contents ? { ok: true, contents } : { ok: false, reason: 'bad-key' };
}

/** Null when the contents do not match the roster. The secrets are copied out of `plain` only once they do. */
function readKeySeal(plain: Bytes, head: KeySealHead): KeySealContents | null {
  const reader = new Reader(plain, 'bad-seal');
  const flags = reader.u8();
  // A value above 3 has a bit that this reader does not know.
  if (flags > (AIK_FLAG | ANCHOR_FLAG)) return null;
  const aikSk = flags & AIK_FLAG ? reader.view(SECRET_KEY_BYTES) : undefined;
  const hkSk = reader.view(SECRET_KEY_BYTES);
  const anchor = flags & ANCHOR_FLAG ? readAnchorBlock(reader) : undefined;
  // The shape check does not see the flags, so the two can disagree: a 65-byte plaintext whose
  // flags are 0 still has 32 unread bytes at this point.
  reader.end();
  if (hkFromSecret(hkSk).hkPub !== head.hk?.hkPub) return null;
  // An identity secret is accepted only with a roster that a link started and that is not a
  // restored one, and it must derive that roster's public key.
  if (aikSk) {
    const isLinkedStart = head.linkedStart && !head.restoredStart;
    if (!isLinkedStart || b64u(aikPubOf(aikSk)) !== head.aikPub) return null;
  }
  // Also covers absence: with neither anchor nor recovery both sides are undefined and match,
  // while one without the other differs.
  if (anchor?.recPub !== head.recovery?.recPub) return null;
  // The links must lead from the anchored identity to the identity of this roster. A broken chain
  // gives null, which equals no identity.
  if (anchor && walkLinks(head.userId, anchor.anchorAikPub, anchor.links) !== head.aikPub) return null;
  return {
    ...(aikSk && { aikSk: new Uint8Array(aikSk) }),
    hkSk: new Uint8Array(hkSk),
    ...(anchor && { anchor }),
  };
}

// Bundles.

export interface HkBundle {
  readonly bundle: string;
  /**
   * Part of the binding, so a bundle attributed to another device does not open.
   */
  readonly madeBySdId: string;
  /** The bundle came with the roster that introduced the hidden key. */
  readonly fromPublish?: boolean;
}

export interface HkBundleEntry {
  readonly hkId: string;
  readonly sk: Bytes;
}

const COUNT_BYTES = 2;
const ENTRY_BYTES = SECRET_HK_ID_BYTES + SECRET_KEY_BYTES;

const bundleBind = (userId: string, hkId: string, makerSdId: string): Bytes =>
  concat(
    lp(userId),
    fromB64(hkId, SECRET_HK_ID_BYTES, 'hkId'),
    fromB64(makerSdId, SECRET_SDID_BYTES, 'makerSdId'),
  );

/** Seals older hidden keys to the current one. */
export function sealHkBundle(
  entries: readonly HkBundleEntry[],
  userId: string,
  hkPub: string,
  makerSdId: string,
  options?: SealOptions,
): string {
  const count = entries.length;
  demand(count >= 1 && count <= SECRET_HK_BUNDLE_KEYS_MAX, 'bad-input', 'bundle entry count');
  const recipient = fromB64(hkPub, 32, 'hkPub');
  const currentId = hkIdOf(recipient);
  // Starting with the current id means that one check refuses both a repeated entry and the key
  // that the bundle is sealed to.
  const seen = new Set([currentId]);
  const parts = entries.flatMap(({ hkId, sk }) => {
    demand(!seen.has(hkId) && sk.length === SECRET_KEY_BYTES, 'bad-input', 'bundle entry');
    seen.add(hkId);
    return [fromB64(hkId, SECRET_HK_ID_BYTES, 'hkId'), sk];
  });
  demand(isSecretUserId(userId), 'bad-input', 'userId');
  const bind = bundleBind(userId, currentId, makerSdId);
  // The count takes two bytes, high byte first. `Uint8Array.of` keeps the low eight bits of each
  // value, so 258 becomes 1, 2.
  const plain = concat(Uint8Array.of(count >> 8, count), ...parts);
  try {
    return b64u(sealBound(HK_BUNDLE, { bind, recipientPub: recipient, plain }, options));
  } finally {
    wipe(plain);
  }
}

/**
 * Requires at least one entry and no partial one. The count inside is encrypted, so it can be
 * compared only after opening.
 */
function bundleBox(bundle: unknown): Bytes | null {
  const box = boxOf(HK_BUNDLE, bundle, SECRET_HK_BUNDLE_MAX_BYTES);
  const entryBytes = (box?.length ?? 0) - SEALED_BOX_OVERHEAD - COUNT_BYTES;
  return entryBytes > 0 && entryBytes % ENTRY_BYTES === 0 ? box : null;
}

export const isHkBundleShape = (bundle: unknown): bundle is string => bundleBox(bundle) !== null;

type BundleResult =
  { readonly ok: true; readonly entries: readonly HkBundleEntry[] } | { readonly ok: false };

/** The caller must check each entry: the device that made the bundle can put any secret under any id. */
export function openHkBundleEntries(
  bundle: string,
  userId: string,
  hkSk: Uint8Array,
  makerSdId: string,
): BundleResult {
  const box = bundleBox(bundle);
  const plain =
    box &&
    orNull(() =>
      openBound(HK_BUNDLE, {
        bind: bundleBind(userId, hkFromSecret(hkSk).hkId, makerSdId),
        box,
        secretKey: hkSk,
      }),
    );
  if (!plain) return { ok: false };
  const reader = new Reader(plain, 'bad-seal');
  const count = reader.u16();
  // A count that disagrees with the bytes present yields no entries, and the test of `distinct`
  // below then fails. If it claims 3 where 2 entries follow, 0 distinct ids are compared with 3.
  const entries = reader.remaining === count * ENTRY_BYTES ? readEntries(reader, count) : [];
  wipe(plain);
  const distinct = new Set(entries.map((entry) => entry.hkId)).size;
  // The test for zero is needed because a count of 0 would equal the 0 distinct ids of an empty
  // list.
  if (count > 0 && distinct === count) return { ok: true, entries };
  // The entries hold copies that wiping `plain` did not reach, so a bundle refused for repeated
  // ids needs this second wipe.
  wipe(...entries.map((entry) => entry.sk));
  return { ok: false };
}

/**
 * The two fields are read in the order in which they are written here, so swapping them would take
 * key bytes for the id.
 */
const readEntries = (reader: Reader, count: number): HkBundleEntry[] =>
  Array.from({ length: count }, () => ({
    hkId: b64u(reader.take(SECRET_HK_ID_BYTES)),
    sk: reader.take(SECRET_KEY_BYTES),
  }));

/** Whether the entry's id is the one derived from its secret. */
export const entryDerives = ({ hkId, sk }: HkBundleEntry): boolean =>
  orNull(() => hkFromSecret(sk).hkId) === hkId;
