import { expect, test } from 'vitest';
import { emptyKeychain } from '../../e2e/devices/keychain';
import { newMessageUuid } from '../../e2e/message/header';
import { signMessage } from '../../e2e/message/messageKeys';
import { sealMessage } from '../../e2e/message/sealMessage';
import type { RosterPage } from '../../e2e/roster/rosterTypes';
import { addAlert } from './alerts';
import { letIn } from './doubles/linking';
import { write } from './doubles/messages';
import { createPhones, type Phone } from './doubles/phones';
import { restore, saveRecoveryKey } from './doubles/restoring';
import { mergeKeychain } from './keychainWalk';
import { type SecretVaultRecord, secretBytes } from './record';
import { accountKey } from './storeKeys';
import type { SecretAlert } from './types';

async function friends() {
  const phones = createPhones();
  const [ana, ben] = [phones.phone('ana'), phones.phone('ben')];
  for (const phone of [ana, ben]) {
    await phone.setUp();
    await phone.publish(await phone.vault.upgradeV2(phone.userId));
  }
  await ana.follow('ben');
  await ben.follow('ana');
  return { ...phones, ana, ben };
}

const recordOf = async ({ store, userId }: Phone): Promise<SecretVaultRecord> =>
  JSON.parse((await store.get(accountKey(userId)))!);

test('a contact marked as tampered with is trusted again only after a walk over the whole chain and a yes', async () => {
  const { ana, ben } = await friends();
  for (let i = 0; i < 18; i++) await saveRecoveryKey(ana);
  const page = ben.pageOf('ana', {});
  const current = { ...page.current!, hash: 'A'.repeat(43) };
  const head = await ben.vault.contactHead('ben', 'ana');
  const lie: RosterPage = { ...page, entries: [], more: false, current: { ...current, epoch: head!.epoch! } };
  expect((await ben.vault.applyContactPage('ben', 'ana', lie)).pin?.tampered?.reason).toBe('fork');
  expect(await ben.vault.setVerified('ben', 'ana', true)).toBeNull();

  const retrust = async () => {
    let step = await ben.vault.reverifyContact('ben', 'ana', page);
    while (step.needMore) {
      const next = ben.pageOf('ana', { aikPub: step.aikPub!, sinceEpoch: step.epoch! });
      step = await ben.vault.reverifyContact('ben', 'ana', next);
    }
    return step.pin;
  };
  ben.person.answer = async () => false;
  expect(await retrust()).toBeNull();
  ben.person.answer = async () => true;
  expect(await retrust()).toMatchObject({ epoch: 20, verified: true });
  expect((await ben.vault.pin('ben', 'ana'))?.tampered).toBeUndefined();
});

test('a friend’s signed message proves that the server shows two rosters, and an honest one proves nothing', async () => {
  const { ana, ben, clock } = await friends();
  const honest = await write(ana, 'ben', 'Hello', clock.now());
  expect(await ben.vault.noteSplitView('ben', 'ana', honest)).toBeNull();
  const { edSk } = await recordOf(ana);
  const { own, peer, sdId } = (await ana.vault.messageContext('ana', 'ben'))!;
  const sealed = sealMessage({
    kind: 'send',
    uuid: newMessageUuid(),
    editSeq: 0,
    sentAt: clock.now(),
    from: { userId: 'ana', aikPub: own!.aikPub, epoch: own!.epoch, sdId },
    to: { userId: 'ben', aikPub: peer!.aikPub, epoch: peer!.epoch },
    heads: { from: 'A'.repeat(43), to: peer!.rosterHash },
    audience: [...own!.devices, ...peer!.devices],
    payload: { text: 'Hello', allowForwardOut: false },
  });
  const sig = signMessage({
    edSk: secretBytes(edSk),
    headerBytes: sealed.headerBytes,
    ctHash: sealed.ctHash,
  });
  const message = { header: sealed.headerB64, ct: sealed.ct, sig };
  expect(await ben.vault.noteSplitView('ben', 'ana', { ...message, sig: honest.sig })).toBeNull();
  const pin = await ben.vault.noteSplitView('ben', 'ana', message);
  expect(pin).toMatchObject({ splitView: true, tampered: { reason: 'split-view' } });
  expect(await ben.vault.pin('ben', 'ana')).toEqual(pin);
});

test('after a restore the account’s own messages tell who a contact was, not the server', async () => {
  const { ana, ben, phone, clock, pass } = await friends();
  const code = await saveRecoveryKey(ana);
  const [old, latest] = [
    await write(ana, 'ben', '1', clock.now()),
    await write(ana, 'ben', '2', clock.now() + 1),
  ];
  const theirs = await write(ben, 'ana', '3', clock.now());
  const fresh = phone('ana', 'Fresh');
  expect(await restore(fresh, code)).toBe('ok');
  expect(await fresh.follow('ben')).toBeNull();
  expect(await fresh.vault.restoreSeedContext('ana')).not.toBeNull();
  const seeded = [theirs, latest, old].map((message) => fresh.vault.seedContact('ana', 'ben', message));
  expect(await Promise.all(seeded)).toEqual([false, true, false]);
  // An impostor's identity is shown in the contact's place.
  const impostor = createPhones().phone('ben');
  await impostor.setUp();
  const swapped = await fresh.vault.applyContactPage('ana', 'ben', impostor.pageOf('ben', {}));
  expect(swapped.pin).toHaveProperty('pendingChange');
  pass(60_001);
  expect(await fresh.vault.restoreSeedContext('ana')).toBeNull();
});

test('an app that ends between two writes keeps what it was told of a contact', async () => {
  const { ana, phone } = await friends();
  await ana.vault.setVerified('ana', 'ben', true);
  const tablet = phone('ana', 'Tablet');
  await letIn(ana, tablet);
  const { set } = tablet.store;
  tablet.store.set = async (key, text) => {
    if (key.startsWith('acct.')) throw new Error('The app has ended');
    return set(key, text);
  };
  await expect(tablet.follow('ben')).rejects.toThrow('ended');
  tablet.store.set = set;
  const again = phone('ana', 'Tablet', tablet.store);
  await again.sync();
  expect(await again.follow('ben')).toMatchObject({ verified: true });
});

test('routine notes never push out what only the person may answer', () => {
  let alerts: readonly SecretAlert[] = addAlert([], 'keys-changed', 'key', 0);
  for (let i = 1; i <= 70; i++) alerts = addAlert(alerts, 'evicted', `${i}`, i);
  expect([alerts.length, alerts[0]!.kind, alerts[1]!.key]).toEqual([64, 'keys-changed', '8']);
  expect(addAlert(alerts, 'evicted', '70', 99)).toBe(alerts);
});

test('keys that arrive while a walk goes on survive it', () => {
  const of = (current: string | null, ...cached: string[]) => ({
    ...emptyKeychain(),
    current: current ? { hkId: current, sk: `${current}!` } : null,
    cache: Object.fromEntries(cached.map((hkId) => [hkId, `${hkId}!`])),
  });
  const merged = mergeKeychain(of('new', 'old'), of('old', 'older', 'new'));
  expect([merged.current?.hkId, Object.keys(merged.cache).sort()]).toEqual(['new', ['old', 'older']]);
  expect(mergeKeychain(of(null), of('old', 'older')).current?.hkId).toBe('old');
});

test('a device that hands a new key on without the one before is reported', async () => {
  const { ana, phone } = await friends();
  const tablet = phone('ana', 'Tablet');
  await letIn(ana, tablet);
  await tablet.takeSeals();
  await saveRecoveryKey(ana);
  await ana.vault.recoveryBegin('ana');
  const frame = (await ana.vault.recoverySave('ana'))! as { keys: { hkBundle?: string } };
  await ana.publish({ ...frame, keys: { ...frame.keys, hkBundle: undefined } });
  await tablet.sync();
  await tablet.takeSeals();
  await tablet.walkKeychain();
  expect(await tablet.vault.alerts('ana')).toMatchObject([{ kind: 'publisher-bundle' }]);
});
