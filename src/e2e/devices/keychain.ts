// The keychain holds the account's hidden keys, the current one and older ones. The done loop collects the keys that
// other devices left in bundles, and keeps this device's own bundle complete. It is a generator: it yields its requests
// to the server and is resumed with the responses.
import { sha256 } from '../../platform/crypto/crypto';
import { isObject } from '../../vocabulary/jsonObject';
import { type Bytes, b64u, canonicalB64, fromB64, utf8, wipe } from '../bytes';
import { SECRET_HK_ACKS_MAX, SECRET_HK_BUNDLE_KEYS_MAX, SECRET_HK_BUNDLE_MAX_BYTES } from '../limits';
import type { HkListing } from '../roster/rosterTypes';
import { hkIdOf } from '../roster/rosterV2';
import {
  entryDerives,
  type HkBundle,
  type HkBundleEntry,
  hkFromSecret,
  openHkBundleEntries,
  sealHkBundle,
} from './hiddenKeys';

/** Stored as JSON; secrets are base64url texts. */
export interface Keychain {
  readonly current: { readonly hkId: string; readonly sk: string } | null;
  /** The other hidden keys, by id. */
  readonly cache: Readonly<Record<string, string>>;
  /**
   * Opened bundles by digest. `notYet`: the bundle held keys that the listing did not show, so it is opened again once
   * the listing has changed; `at` is its length at the time.
   */
  readonly opened: Readonly<
    Record<string, { readonly notYet: boolean; readonly at: number; readonly complete: boolean }>
  >;
  /** The bundles last offered for each hidden key, by its id. */
  readonly tried: Readonly<Record<string, { readonly digests: readonly string[]; readonly notYet: boolean }>>;
  readonly judgedPublisher: readonly string[];
  /** The retained keys that this device has acknowledged to the server. */
  readonly acked: readonly string[];
}

export const emptyKeychain = (): Keychain => ({
  current: null,
  cache: {},
  opened: {},
  tried: {},
  judgedPublisher: [],
  acked: [],
});

const secretOf = (sk: string): Bytes => fromB64(sk, 32, 'sk');

/** Finds own properties only: ids come from the server, and one such as "constructor" must not be found. */
const at = <T>(map: Readonly<Record<string, T>>, key: string): T | undefined =>
  Object.hasOwn(map, key) ? map[key] : undefined;

const heldText = ({ current, cache }: Keychain, hkId: string): string | undefined =>
  current?.hkId === hkId ? current.sk : at(cache, hkId);

export const holds = (keychain: Keychain, hkId: string): boolean => heldText(keychain, hkId) !== undefined;

/** A copy of one secret: wipe it after use. */
export function heldHk(keychain: Keychain, hkId: string): Bytes | null {
  const sk = heldText(keychain, hkId);
  return sk === undefined ? null : secretOf(sk);
}

export const heldHkIds = ({ cache, current }: Keychain): string[] => [
  ...Object.keys(cache),
  ...(current ? [current.hkId] : []),
];

/** Copies of the secrets: wipe them after use. */
export function heldHks({ cache, current }: Keychain): Map<string, Bytes> {
  const held = new Map(Object.entries(cache).map(([hkId, sk]) => [hkId, secretOf(sk)]));
  if (current) held.set(current.hkId, secretOf(current.sk));
  return held;
}

export function setCurrent(keychain: Keychain, hkSk: Uint8Array): Keychain {
  const { hkId } = hkFromSecret(hkSk);
  if (keychain.current?.hkId === hkId) return keychain;
  const { [hkId]: _current, ...others } = keychain.cache;
  const cache = keychain.current ? { ...others, [keychain.current.hkId]: keychain.current.sk } : others;
  return { ...keychain, current: { hkId, sk: b64u(hkSk) }, cache };
}

export const addCached = (keychain: Keychain, entry: HkBundleEntry): Keychain =>
  holds(keychain, entry.hkId) ? keychain : withCached(keychain, [entry]);

const withCached = (keychain: Keychain, entries: readonly HkBundleEntry[]): Keychain => ({
  ...keychain,
  cache: { ...keychain.cache, ...Object.fromEntries(entries.map(({ hkId, sk }) => [hkId, b64u(sk)])) },
});

// Other devices' bundles.

/** A damaged bundle is hashed as text, so that it is remembered too and takes no sound bundle's place. */
export const bundleDigest = (bundle: string): string =>
  b64u(sha256(canonicalB64(bundle, SECRET_HK_BUNDLE_MAX_BYTES) ?? utf8(bundle))).slice(0, 22);

type EntryVerdict = 'held' | 'accepted' | 'not-yet' | 'junk';

const places = new WeakMap<HkListing['order'], ReadonlyMap<string, number>>();

/** The position of each key in a listing; cached, as a listing may hold thousands. */
function placesIn(order: HkListing['order']): ReadonlyMap<string, number> {
  const known = places.get(order) ?? new Map(order.map((hkId, place) => [hkId, place]));
  places.set(order, known);
  return known;
}

/** A bundle may carry only keys that the account listed before the bundle's own. */
export function judgeEntry(
  keychain: Keychain,
  entry: HkBundleEntry,
  bundleHkId: string,
  { order, complete }: HkListing,
): EntryVerdict {
  if (holds(keychain, entry.hkId)) return 'held';
  const listed = placesIn(order);
  const place = listed.get(entry.hkId);
  if (place === undefined) return complete ? 'junk' : 'not-yet';
  if (place >= (listed.get(bundleHkId) ?? order.length)) return 'junk';
  return entryDerives(entry) ? 'accepted' : 'junk';
}

interface OpenedBundles {
  readonly keychain: Keychain;
  readonly accepted: readonly string[];
  /** A bundle holds keys that the listing does not show yet. */
  readonly notYet: boolean;
  readonly allTried: boolean;
}

/** Keys checked between two pauses; each costs a multiplication on the curve. */
const ENTRIES_A_STEP = 8;

function* openBundle(keychain: Keychain, userId: string, hkId: string, bundle: HkBundle, listing: HkListing) {
  const hkSk = secretOf(heldText(keychain, hkId)!);
  const opened = openHkBundleEntries(bundle.bundle, userId, hkSk, bundle.madeBySdId);
  const entries = opened.ok ? opened.entries : [];
  const accepted: HkBundleEntry[] = [];
  let notYet = false;
  try {
    for (const [i, entry] of entries.entries()) {
      const verdict = judgeEntry(keychain, entry, hkId, listing);
      if (verdict === 'accepted') accepted.push(entry);
      notYet ||= verdict === 'not-yet';
      if ((i + 1) % ENTRIES_A_STEP === 0) yield;
    }
    return {
      keychain: accepted.length > 0 ? withCached(keychain, accepted) : keychain,
      accepted: accepted.map((entry) => entry.hkId),
      notYet,
    };
  } finally {
    wipe(hkSk, ...entries.map((entry) => entry.sk));
  }
}

function* openingBundles(
  keychain: Keychain,
  userId: string,
  hkId: string,
  bundles: readonly HkBundle[],
  listing: HkListing,
): Generator<void, OpenedBundles> {
  if (!holds(keychain, hkId)) return { keychain, accepted: [], notYet: false, allTried: false };
  const { complete, order } = listing;
  const accepted: string[] = [];
  const digests: string[] = [];
  let [grown, notYet] = [keychain, false];
  for (const bundle of bundles) {
    const digest = bundleDigest(bundle.bundle);
    digests.push(digest);
    const before = at(grown.opened, digest);
    const unchanged = before?.complete === complete && before.at === order.length;
    if (before && (!before.notYet || unchanged)) {
      notYet ||= before.notYet;
      continue;
    }
    const opened = yield* openBundle(grown, userId, hkId, bundle, listing);
    accepted.push(...opened.accepted);
    notYet ||= opened.notYet;
    const record = { notYet: opened.notYet, at: order.length, complete };
    grown = { ...opened.keychain, opened: { ...grown.opened, [digest]: record } };
  }
  const tried = { ...grown.tried, [hkId]: { digests, notYet } };
  return { keychain: { ...grown, tried }, accepted, notYet, allTried: true };
}

export function openBundles(
  keychain: Keychain,
  userId: string,
  hkId: string,
  bundles: readonly HkBundle[],
  listing: HkListing,
): OpenedBundles {
  const steps = openingBundles(keychain, userId, hkId, bundles, listing);
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}

// This device's own bundle.

/** Ids of the held keys that the account listed before `hkId`, newest first. */
function carriedIds(keychain: Keychain, hkId: string, { order }: HkListing): string[] {
  const place = order.indexOf(hkId);
  return order
    .slice(0, place < 0 ? order.length : place)
    .toReversed()
    .filter((id) => holds(keychain, id))
    .slice(0, SECRET_HK_BUNDLE_KEYS_MAX);
}

/** The entries of this device's bundle for `hkId`. Wipe the secrets after use. */
export const wouldCarry = (keychain: Keychain, hkId: string, listing: HkListing): HkBundleEntry[] =>
  carriedIds(keychain, hkId, listing).map((id) => ({ hkId: id, sk: secretOf(heldText(keychain, id)!) }));

export function bundleCarries(
  bundle: string,
  userId: string,
  hkSk: Uint8Array,
  makerSdId: string,
): ReadonlySet<string> | null {
  const opened = openHkBundleEntries(bundle, userId, hkSk, makerSdId);
  if (!opened.ok) return null;
  wipe(...opened.entries.map((entry) => entry.sk));
  return new Set(opened.entries.map((entry) => entry.hkId));
}

export function ownBundleCurrent(
  keychain: Keychain,
  userId: string,
  mySdId: string,
  headHkId: string,
  bundles: readonly HkBundle[],
  listing: HkListing,
): boolean {
  const wanted = carriedIds(keychain, headHkId, listing);
  if (wanted.length === 0) return true;
  const hkSk = heldHk(keychain, headHkId);
  if (!hkSk) return false;
  // This device may have two bundles for the key: the one published with it stays beside a later one.
  const isWhole = bundles.some(({ bundle, madeBySdId }) => {
    const carried = madeBySdId === mySdId && bundleCarries(bundle, userId, hkSk, mySdId);
    return carried && wanted.every((id) => carried.has(id));
  });
  wipe(hkSk);
  return isWhole;
}

export function makeOwnBundle(
  keychain: Keychain,
  userId: string,
  mySdId: string,
  hkPub: string,
  listing: HkListing,
): string | null {
  const entries = wouldCarry(keychain, hkIdOf(hkPub), listing);
  try {
    return entries.length > 0 ? sealHkBundle(entries, userId, hkPub, mySdId) : null;
  } finally {
    wipe(...entries.map((entry) => entry.sk));
  }
}

/** Whether the bundle that came with a new key hands on the key before it. */
export const publisherBundleOk = (
  bundle: HkBundle | null,
  userId: string,
  hkSk: Uint8Array,
  predecessorHkId: string | null,
): boolean =>
  predecessorHkId === null ||
  (bundle !== null && !!bundleCarries(bundle.bundle, userId, hkSk, bundle.madeBySdId)?.has(predecessorHkId));

// The done loop.

interface RetainedKey {
  readonly hkId: string;
  /** Ids of the devices that made bundles for the key. */
  readonly makers: readonly string[];
  readonly ackedByYou?: boolean;
}

export interface RetainedList {
  readonly retained: readonly RetainedKey[];
  readonly evicted?: readonly { readonly hkId: string; readonly makerSdId: string }[];
}

export type KeychainRequest =
  | { readonly kind: 'retained' }
  | { readonly kind: 'bundles'; readonly hkId: string }
  | {
      readonly kind: 'put';
      readonly hkId: string;
      readonly bundle: string | null;
      readonly acks: readonly string[];
    };

/** Yielded in the middle of long work, so that the caller can let other tasks run before it resumes. */
const PAUSE = Symbol('pause');

/** Resume it with the response to each request, and after a pause with nothing. */
export type KeychainSteps = Generator<KeychainRequest | typeof PAUSE, KeychainResult, unknown>;

function* withPauses<T>(steps: Generator<void, T>): Generator<typeof PAUSE, T> {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
    yield PAUSE;
  }
}

export interface KeychainContext {
  readonly userId: string;
  readonly mySdId: string;
  /** The account's current hidden key. */
  readonly head: { readonly hkId: string; readonly hkPub: string } | null;
  readonly canPut: boolean;
  readonly listing: HkListing;
}

export interface KeychainResult {
  readonly keychain: Keychain;
  /** Work is left for a later run. */
  readonly outstanding: boolean;
  readonly evictedUnacked: NonNullable<RetainedList['evicted']>;
  readonly acked: readonly string[];
  readonly openedRetained: readonly string[];
  /** A response was missing or malformed. */
  readonly incomplete: boolean;
}

export const ackable = (
  keychain: Keychain,
  { retained }: RetainedList,
  ownCurrent: boolean,
  fullyOpened: ReadonlySet<string>,
): string[] =>
  retained
    .filter(
      ({ hkId, ackedByYou }) =>
        ownCurrent &&
        !ackedByYou &&
        holds(keychain, hkId) &&
        fullyOpened.has(hkId) &&
        at(keychain.tried, hkId)?.notYet === false,
    )
    .map(({ hkId }) => hkId)
    .slice(0, SECRET_HK_ACKS_MAX);

// Responses come unchecked from the server; malformed items are dropped.

const listOf = <T>(value: unknown, isItem: (item: unknown) => item is T): T[] | null =>
  Array.isArray(value) ? value.filter(isItem) : null;

const isRetainedKey = (item: unknown): item is RetainedKey =>
  isObject(item) && typeof item.hkId === 'string' && Array.isArray(item.makers);

const isEvicted = (item: unknown): item is KeychainResult['evictedUnacked'][number] =>
  isObject(item) && typeof item.hkId === 'string' && typeof item.makerSdId === 'string';

const isBundle = (item: unknown): item is HkBundle =>
  isObject(item) && typeof item.bundle === 'string' && typeof item.madeBySdId === 'string';

class DoneLoop {
  #keychain: Keychain;
  #incomplete = false;
  readonly #fullyOpened = new Set<string>();

  constructor(
    keychain: Keychain,
    private readonly context: KeychainContext,
  ) {
    this.#keychain = keychain;
  }

  *run(): KeychainSteps {
    const answer = yield { kind: 'retained' };
    const retained = isObject(answer) ? listOf(answer.retained, isRetainedKey) : null;
    if (!retained || !isObject(answer)) {
      return {
        keychain: this.#keychain,
        outstanding: true,
        evictedUnacked: [],
        acked: [],
        openedRetained: [],
        incomplete: true,
      };
    }
    // A key found in one bundle can open others, so passes are repeated until one finds none.
    for (let pass = 0; pass <= retained.length; pass++) {
      if (!(yield* this.#sweep(retained))) break;
    }
    const ownCurrent = yield* this.#tendOwnBundle(retained);
    const acked = yield* this.#acknowledge({ retained }, ownCurrent);
    const { canPut } = this.context;
    const openedRetained = retained
      .filter(({ hkId, ackedByYou }) => !ackedByYou && this.#fullyOpened.has(hkId))
      .map(({ hkId }) => hkId);
    return {
      keychain: this.#keychain,
      outstanding: canPut && (this.#incomplete || ownCurrent === false),
      evictedUnacked: (listOf(answer.evicted, isEvicted) ?? []).filter(
        ({ hkId }) => !this.#keychain.acked.includes(hkId),
      ),
      acked,
      openedRetained: this.#incomplete ? [] : openedRetained.slice(0, SECRET_HK_ACKS_MAX),
      incomplete: this.#incomplete,
    };
  }

  *#bundlesOf(hkId: string): Generator<KeychainRequest, HkBundle[] | null, unknown> {
    const bundles = listOf(yield { kind: 'bundles', hkId }, isBundle);
    this.#incomplete ||= bundles === null;
    return bundles;
  }

  /** Opens the bundles of every held key that is not fully opened yet; true when that gave new keys. */
  *#sweep(retained: readonly RetainedKey[]): Generator<KeychainRequest | typeof PAUSE, boolean, unknown> {
    let grew = false;
    for (const { hkId, makers } of retained) {
      if (!holds(this.#keychain, hkId) || this.#fullyOpened.has(hkId)) continue;
      const bundles = yield* this.#bundlesOf(hkId);
      if (bundles && (yield* this.#open(hkId, bundles, makers))) grew = true;
    }
    return grew;
  }

  *#open(
    hkId: string,
    bundles: readonly HkBundle[],
    makers: readonly string[],
  ): Generator<typeof PAUSE, boolean> {
    const { userId, listing } = this.context;
    const opened = yield* withPauses(openingBundles(this.#keychain, userId, hkId, bundles, listing));
    this.#keychain = opened.keychain;
    const heard = new Set(bundles.map((bundle) => bundle.madeBySdId));
    if (!opened.notYet && makers.every((maker) => heard.has(maker))) this.#fullyOpened.add(hkId);
    return opened.accepted.length > 0;
  }

  /**
   * Renews this device's bundle for the current hidden key if needed. True when it is complete, null when that can't be
   * told.
   */
  *#tendOwnBundle(
    retained: readonly RetainedKey[],
  ): Generator<KeychainRequest | typeof PAUSE, boolean | null, unknown> {
    const { head, userId, mySdId, canPut, listing } = this.context;
    if (!head) return true;
    if (!holds(this.#keychain, head.hkId)) return null;
    const bundles = yield* this.#bundlesOf(head.hkId);
    if (!bundles) return null;
    const opened = yield* withPauses(openingBundles(this.#keychain, userId, head.hkId, bundles, listing));
    this.#keychain = opened.keychain;
    yield* this.#sweep(retained);
    const isCurrent = (offered: readonly HkBundle[]) =>
      ownBundleCurrent(this.#keychain, userId, mySdId, head.hkId, offered, listing);
    if (isCurrent(bundles)) return true;
    if (!canPut) return false;
    const bundle = makeOwnBundle(this.#keychain, userId, mySdId, head.hkPub, listing);
    yield { kind: 'put', hkId: head.hkId, bundle, acks: [] };
    const stored = yield* this.#bundlesOf(head.hkId);
    return stored !== null && isCurrent(stored);
  }

  *#acknowledge(
    list: RetainedList,
    ownCurrent: boolean | null,
  ): Generator<KeychainRequest, string[], unknown> {
    const { head, canPut } = this.context;
    if (this.#incomplete || !head || !canPut || !holds(this.#keychain, head.hkId)) return [];
    const acks = ackable(this.#keychain, list, ownCurrent === true, this.#fullyOpened);
    if (acks.length === 0) return acks;
    yield { kind: 'put', hkId: head.hkId, bundle: null, acks };
    this.#keychain = { ...this.#keychain, acked: [...new Set([...this.#keychain.acked, ...acks])] };
    return acks;
  }
}

export const pausingLoopSteps = (keychain: Keychain, context: KeychainContext): KeychainSteps =>
  new DoneLoop(keychain, context).run();

/** Resume it with the response to each request. */
export function* doneLoopSteps(
  keychain: Keychain,
  context: KeychainContext,
): Generator<KeychainRequest, KeychainResult, unknown> {
  const loop = pausingLoopSteps(keychain, context);
  let step = loop.next();
  while (!step.done) step = loop.next(step.value === PAUSE ? undefined : yield step.value);
  return step.value;
}

/** Resumes the loop with a response and runs it up to its next request or its result, yielding at each pause. */
export function* toNextRequest(
  loop: KeychainSteps,
  answer: unknown,
): Generator<void, { readonly ask: KeychainRequest } | { readonly result: KeychainResult }> {
  let step = loop.next(answer);
  for (; !step.done; step = loop.next()) {
    if (step.value !== PAUSE) return { ask: step.value };
    yield;
  }
  return { result: step.value };
}

interface KeychainDriver {
  readonly retained: () => Promise<unknown>;
  readonly bundles: (hkId: string) => Promise<unknown>;
  readonly put: (hkId: string, bundle: string | null, acks: readonly string[]) => Promise<unknown>;
}

export async function runDoneLoop(
  keychain: Keychain,
  context: KeychainContext,
  driver: KeychainDriver,
): Promise<KeychainResult> {
  const loop = doneLoopSteps(keychain, context);
  let step = loop.next();
  while (!step.done) {
    const request = step.value;
    if (request.kind === 'retained') step = loop.next(await driver.retained());
    else if (request.kind === 'bundles') step = loop.next(await driver.bundles(request.hkId));
    else {
      await driver.put(request.hkId, request.bundle, request.acks);
      step = loop.next();
    }
  }
  return step.value;
}
