/*
 * Checks how a device gathers older hidden keys from bundles, judges them against the roster's
 * listing, and passes them on in a bundle of its own. Small numbers stand for keys, and a higher
 * one is listed later. The first tests call the keychain functions directly, and each takes a
 * keychain and hands back the one to go on with. The done loop is then run in two ways: through
 * `runDoneLoop` with an in-memory server, or step by step through `doneLoopSteps`, where the test
 * supplies each answer itself.
 */
import { describe, expect, test } from 'vitest';
import { deviceV2, seedOf, xPubOf } from '../doubles/accounts';
import type { HkListing } from '../roster/rosterTypes';
import { hkIdOf } from '../roster/rosterV2';
import { type HkBundle, sealHkBundle } from './hiddenKeys';
import {
  addCached,
  bundleDigest,
  doneLoopSteps,
  emptyKeychain,
  heldHks,
  holds,
  judgeEntry,
  type Keychain,
  type KeychainContext,
  type KeychainRequest,
  makeOwnBundle,
  openBundles,
  publisherBundleOk,
  runDoneLoop,
  setCurrent,
  wouldCarry,
} from './keychain';

const id = (n: number) => hkIdOf(xPubOf(n));
const entry = (n: number) => ({ hkId: id(n), sk: seedOf(n) });
const [mine, other, third] = [1, 2, 3].map((n) => deviceV2(n).sdId) as [string, string, string];
/**
 * Seals the keys in `carried` to key `to`. The maker goes into both the seal and the record, so
 * the two agree.
 */
const bundleOf = (to: number, carried: readonly number[], madeBySdId = other): HkBundle => ({
  bundle: sealHkBundle(carried.map(entry), 'ana', xPubOf(to), madeBySdId),
  madeBySdId,
});
/**
 * Oldest key first. `complete` says that no listed key is missing, which decides between "junk"
 * and "not-yet" for an unknown id.
 */
const listing = (...order: readonly number[]): HkListing => ({ order: order.map(id), complete: true });
const keychainOf = (current: number, ...cached: readonly number[]): Keychain =>
  cached.reduce((keychain, n) => addCached(keychain, entry(n)), setCurrent(emptyKeychain(), seedOf(current)));
/**
 * Sorted by the text of the id, not by number, so expected lists need the same sort.
 */
const heldBy = (keychain: Keychain) => [...heldHks(keychain).keys()].sort();

test('the keychain keeps the current key apart from the others', () => {
  const keychain = keychainOf(102, 101);
  // When nothing changes the very same object comes back, so a change can be noticed by comparing
  // references.
  expect(setCurrent(keychain, seedOf(102))).toBe(keychain);
  expect(addCached(keychain, entry(101))).toBe(keychain);
  // Making a cached key current swaps the two: 101 leaves the cache and 102 takes its place there.
  const back = setCurrent(keychain, seedOf(101));
  expect([back.current!.hkId, Object.keys(back.cache)]).toEqual([id(101), [id(102)]]);
  expect(heldHks(back).get(id(102))).toEqual(seedOf(102));
  // Ids come from the server, which may choose names that every object has.
  expect(['__proto__', 'constructor'].map((name) => holds(keychain, name))).toEqual([false, false]);
});

test('a bundle may carry only genuine keys that were listed before its own', () => {
  const keychain = keychainOf(103);
  const order = listing(101, 102, 103, 104);
  const judge = (n: number, list = order, sk = seedOf(n)) =>
    judgeEntry(keychain, { hkId: id(n), sk }, id(103), list);
  // The bundle belongs to 103. Key 101 is listed before it, 103 is already in the keychain, 104 is
  // listed after it, 105 is not listed at all, and the last case pairs the id of 102 with another
  // secret.
  expect([judge(101), judge(103), judge(104), judge(105), judge(102, order, seedOf(9))]).toEqual([
    'accepted',
    'held',
    'junk',
    'junk',
    'junk',
  ]);
  // In an incomplete listing 105 may still turn up, so it is put off instead of refused.
  expect(judge(105, { ...order, complete: false })).toBe('not-yet');
});

test('a bundle is opened again only when the listing has news about it', () => {
  const bundle = bundleOf(103, [101, 102]);
  // This listing lacks 102 and says that it is incomplete, so the first pass accepts 101 and
  // leaves 102 for later. Repeating it with the same listing changes nothing, and the complete
  // listing lets 102 in.
  const early: HkListing = { order: [id(101), id(103)], complete: false };
  const first = openBundles(keychainOf(103), 'ana', id(103), [bundle], early);
  expect(first).toMatchObject({ accepted: [id(101)], notYet: true, allTried: true });
  const same = openBundles(first.keychain, 'ana', id(103), [bundle], early);
  expect([same.accepted, same.notYet, same.keychain.opened]).toEqual([[], true, first.keychain.opened]);
  const later = openBundles(first.keychain, 'ana', id(103), [bundle], listing(101, 102, 103));
  expect(later).toMatchObject({ accepted: [id(102)], notYet: false });
  // Without the secret of 103 the bundle cannot be tried.
  expect(openBundles(emptyKeychain(), 'ana', id(103), [bundle], early).allTried).toBe(false);
});

test('a damaged bundle is remembered, and hides neither the sound one nor any other', () => {
  const sound = bundleOf(103, [101]);
  const damaged = ['*', `${sound.bundle}=`, ''].map((bundle) => ({ ...sound, bundle }));
  // The sound bundle comes last, so its key is found only if the damaged ones before it do not
  // stop the pass. Each text is remembered under its own digest, although one differs from the
  // sound bundle by a single character.
  const opened = openBundles(keychainOf(103), 'ana', id(103), [...damaged, sound], listing(101, 103));
  expect(opened.accepted).toEqual([id(101)]);
  expect(Object.keys(opened.keychain.opened)).toEqual(
    [...damaged, sound].map((one) => bundleDigest(one.bundle)),
  );
});

test('the own bundle carries every key held from before, newest first', () => {
  const keychain = keychainOf(104, 101, 103);
  const order = listing(101, 102, 103, 104, 105);
  // Key 102 is listed but not held, and 105 is neither held nor older than 104.
  expect(wouldCarry(keychain, id(104), order)).toEqual([entry(103), entry(101)]);
  // For an id outside the listing, every held key counts as older, the current 104 included.
  expect(wouldCarry(keychain, id(9), order).map((one) => one.hkId)).toEqual([104, 103, 101].map(id));
  expect(makeOwnBundle(keychainOf(101), 'ana', mine, xPubOf(101), order)).toBeNull();
  const bundle = bundleOf(104, [103]);
  // The publisher's bundle has to carry the key that was current before. Having no bundle is fine
  // only when there was no such key.
  expect(publisherBundleOk(bundle, 'ana', seedOf(104), id(103))).toBe(true);
  expect(publisherBundleOk(bundle, 'ana', seedOf(104), id(101))).toBe(false);
  expect([null, id(103)].map((before) => publisherBundleOk(null, 'ana', seedOf(104), before))).toEqual([
    true,
    false,
  ]);
});

describe('the done loop', () => {
  const order = listing(101, 102, 103, 104);
  const context: KeychainContext = {
    userId: 'ana',
    mySdId: mine,
    head: { hkId: id(104), hkPub: xPubOf(104) },
    canPut: true,
    listing: order,
  };

  /** Runs the loop against a server that stores the bundles it is given. */
  async function run(
    keychain: Keychain,
    stored: ReadonlyMap<number, readonly HkBundle[]>,
    changes: Partial<KeychainContext> = {},
    silentFor?: number,
  ) {
    // The inner arrays are copied because `put` appends to `kept`, while `stored` is shared by
    // several tests.
    const kept = new Map([...stored].map(([n, bundles]) => [id(n), [...bundles]]));
    const acked: string[] = [];
    const asked: string[] = [];
    const result = await runDoneLoop(
      keychain,
      { ...context, ...changes },
      {
        // Answers from `stored`, so a bundle put during the run is not listed here, though
        // `bundles` would return it.
        retained: async () => ({
          retained: [...stored].map(([n, bundles]) => ({
            hkId: id(n),
            makers: bundles.map((bundle) => bundle.madeBySdId),
          })),
          evicted: [{ hkId: id(9), makerSdId: other }],
        }),
        bundles: async (hkId) => {
          asked.push(hkId);
          // Plays a server that gives no usable answer for one key. For a key without bundles the
          // answer is an empty list.
          return silentFor !== undefined && hkId === id(silentFor) ? 'retry' : (kept.get(hkId) ?? []);
        },
        // Acknowledgements are recorded even when no bundle comes with them.
        put: async (hkId, bundle, acks) => {
          acked.push(...acks);
          if (bundle) kept.set(hkId, [...(kept.get(hkId) ?? []), { bundle, madeBySdId: mine }]);
        },
      },
    );
    return { result, acked, asked, kept };
  }

  // Each bundle carries the key that opens the one before: 101 is reached from 104 only through 103 and 102.
  const stored = new Map([
    [102, [bundleOf(102, [101], third)]],
    [103, [bundleOf(103, [102])]],
    [104, [bundleOf(104, [103])]],
  ]);

  test('gathers keys from bundle to bundle, and leaves a bundle of its own', async () => {
    const { result, acked, kept } = await run(keychainOf(104), stored);
    expect(heldBy(result.keychain)).toEqual([101, 102, 103, 104].map(id).sort());
    expect(result).toMatchObject({ outstanding: false, incomplete: false });
    // Key 101 is absent because no stored bundle is sealed to it. `sort` works in place, so the
    // next line compares with the sorted list.
    expect(acked.sort()).toEqual([102, 103, 104].map(id).sort());
    expect(result.keychain.acked.toSorted()).toEqual(acked);
    expect(result.evictedUnacked).toEqual([{ hkId: id(9), makerSdId: other }]);
    const own = kept.get(id(104))!.at(-1)!;
    // One opening with 104 alone now yields all three older keys, without the walk through 103 and
    // 102.
    expect(openBundles(keychainOf(104), 'ana', id(104), [own], order).accepted).toHaveLength(3);
  });

  test('acknowledges nothing while an answer is missing, and says that work remains', async () => {
    // The bundle of 104 does open and gives 103, but the missing answer for 103 holds back every
    // acknowledgement, the one for 104 included.
    const { result, acked } = await run(keychainOf(104), stored, {}, 103);
    expect(result).toMatchObject({ outstanding: true, incomplete: true, acked: [], openedRetained: [] });
    expect(acked).toEqual([]);
    const silent = await run(keychainOf(104), stored, { canPut: false }, 103);
    // With no right to write, the same missing answer does not count as outstanding work.
    expect(silent.result.outstanding).toBe(false);
  });

  test('only reads when it may not write', async () => {
    const { result, kept } = await run(keychainOf(104), stored, { canPut: false });
    expect(heldBy(result.keychain)).toHaveLength(4);
    expect(result.openedRetained).toHaveLength(3);
    // Only the bundle that was there at the start remains.
    expect(kept.get(id(104))).toHaveLength(1);
  });

  test('does not acknowledge a key of which one maker’s bundle is missing', async () => {
    const steps = doneLoopSteps(keychainOf(104), context);
    const requests: KeychainRequest[] = [];
    // The first `next` has no request to answer. Each later one passes the answer to the request
    // yielded before it.
    let step = steps.next();
    while (!step.done) {
      requests.push(step.value);
      // The server names `other` and `third` as makers for 104, but the bundles come from `other`
      // and `mine`, so the one from `third` is missing. The malformed items must be passed over
      // without an error.
      const answer = {
        retained: {
          retained: [{ hkId: id(104), makers: [other, third] }, 'junk', { hkId: '__proto__', makers: [] }],
        },
        bundles: [bundleOf(104, [103]), null, bundleOf(104, [103], mine)],
        put: undefined,
      }[step.value.kind];
      step = steps.next(answer);
    }
    expect(requests.filter((request) => request.kind === 'put')).toEqual([]);
    expect(step.value).toMatchObject({ acked: [], openedRetained: [], outstanding: false });
  });

  test.each([undefined, null, 'retry', {}])('ends at once when the first answer is %j', (answer) => {
    const steps = doneLoopSteps(emptyKeychain(), { ...context, canPut: false });
    steps.next();
    // Outstanding is true here even though `canPut` is false, unlike when only a bundles answer is
    // missing.
    expect(steps.next(answer)).toMatchObject({ done: true, value: { outstanding: true, incomplete: true } });
  });
});
