import { expect, test } from 'vitest';
import { secretChats } from '../../../practice-server/secret/secretChats';
import { letIn } from './doubles/linking';
import { read, write } from './doubles/messages';
import { createPhones, type Phone } from './doubles/phones';
import { saveRecoveryKey } from './doubles/restoring';
import { heldKey, pinKey } from './storeKeys';
import type { SecretVaultView } from './types';

/** Two phones of Ana and one of Ben, who know one another; with rosters of version 2 unless told otherwise. */
async function people({ v2 = true } = {}) {
  const phones = createPhones();
  const [ana, tablet, ben] = [phones.phone('ana'), phones.phone('ana', 'Tablet'), phones.phone('ben')];
  for (const phone of [ana, ben]) {
    await phone.setUp();
    if (v2) await phone.publish(await phone.vault.upgradeV2(phone.userId));
  }
  await ana.follow('ben');
  expect(await letIn(ana, tablet)).toBeNull();
  await tablet.follow('ben');
  await ben.follow('ana');
  return { ...phones, ana, tablet, ben };
}

const sdIdIn = (state: SecretVaultView): string => (state.kind === 'none' ? '' : state.sdId);
const sdIdOf = async (phone: Phone): Promise<string> => sdIdIn(await phone.state());

for (const v2 of [false, true]) {
  test(`a second device reads, and a removed one reads nothing new (${v2 ? 'version 2' : 'version 1'})`, async () => {
    const { ana, tablet, ben, clock } = await people({ v2 });
    expect(await tablet.state()).toMatchObject({ kind: 'certified', devices: [{}, {}] });
    const hello = await write(ben, 'ana', 'Hello to both', clock.now());
    for (const phone of [ana, tablet]) expect(await read(phone, 'ben', hello)).toBe('Hello to both');

    expect(await ana.publish(await ana.vault.removeDevice('ana', await sdIdOf(tablet)))).toBeNull();
    expect((await tablet.sync()).decertified).toBe(true);
    await ben.follow('ana');
    const later = await write(ben, 'ana', 'To one', clock.now());
    expect(await read(ana, 'ben', later)).toBe('To one');
    expect(await read(tablet, 'ben', later)).toMatch(/^\(/);
    expect(await tablet.vault.hkContext('ana')).toBeNull();
  });
}

test('a change lost with the connection is sent later, unless the person takes it for failed', async () => {
  const { ana, tablet, pass } = await people();
  const removal = await ana.vault.removeDevice('ana', await sdIdOf(tablet));
  expect(await ana.vault.heldNext('ana')).toEqual(removal);
  // While the removal may still land, nothing else is signed on the same head.
  await ana.vault.recoveryBegin('ana');
  expect(await ana.vault.recoverySave('ana')).toBeNull();
  expect(await ana.publish(await ana.vault.heldNext('ana'))).toBeNull();
  expect(await ana.vault.heldNext('ana')).toBeNull();

  await ana.vault.recoveryBegin('ana');
  expect(await ana.vault.recoverySave('ana')).not.toBeNull();
  ana.vault.recoveryEnd('ana');
  await ana.sync();
  expect(await ana.vault.recoveryFate('ana')).toBe('not-saved');
  expect(await ana.vault.heldNext('ana')).toBeNull();

  const leaving = await ana.vault.removeSelf('ana');
  expect(await ana.vault.heldNext('ana')).toBeNull();
  expect(await ana.vault.removeSelf('ana')).toEqual(leaving);
  pass(60_001);
  ana.person.answer = async () => false;
  await ana.vault.wipe('ana');
  expect(ana.asked.at(-1)).toEqual({ kind: 'wipe', sole: true });
  expect(await ana.state()).toMatchObject({ kind: 'certified' });
});

test('a recovery key whose answer was lost counts as saved once the account lists it', async () => {
  const { ana, phone } = await people();
  await ana.vault.recoveryBegin('ana');
  const frame = (await ana.vault.recoverySave('ana'))!;
  ana.vault.recoveryEnd('ana');
  ana.ask('secret-roster-publish', 'secret-result', frame);
  await ana.sync();
  // The outcome is told until the person has read it, even after a restart of the app.
  const again = phone('ana', 'Phone', ana.store);
  expect(await again.vault.recoveryFate('ana')).toBe('saved');
  expect(await again.vault.recoveryFate('ana')).toBe('saved');
  await again.vault.recoveryFateRead('ana');
  expect(await again.vault.recoveryFate('ana')).toBeNull();
});

test('a removal stands when another device changes the list before it landed', async () => {
  const { ana, tablet, phone } = await people();
  const old = phone('ana', 'Old');
  await letIn(ana, old);
  await tablet.sync();
  await tablet.takeSeals();
  await ana.vault.removeDevice('ana', await sdIdOf(old));
  await saveRecoveryKey(tablet);
  await ana.sync();
  await ana.takeSeals();
  const asked = ana.asked.length;
  expect(await ana.vault.removalsLeft('ana')).toHaveLength(1);
  expect(await ana.publish(await ana.vault.heldNext('ana'))).toBeNull();
  expect(await ana.state()).toMatchObject({ devices: [{}, {}], recoveryKey: true });
  expect([await ana.vault.removalsLeft('ana'), await ana.vault.heldNext('ana')]).toEqual([[], null]);
  expect(ana.asked).toHaveLength(asked);
});

test('a newcomer that gave up is not listed weeks later', async () => {
  const { ana, phone, pass } = await people();
  const other = phone('ana', 'Other');
  const publish = ana.publish;
  ana.publish = async () => null;
  await letIn(ana, other);
  ana.publish = publish;
  expect(await ana.vault.heldNext('ana')).not.toBeNull();
  pass(11 * 60_000);
  expect(await ana.vault.heldNext('ana')).toBeNull();
  expect((await other.sync()).decertified).toBe(true);
  expect(await letIn(ana, other)).toBeNull();
  expect(await other.state()).toMatchObject({ kind: 'certified' });
});

test('the other devices get the recovery anchor, and say when it never came', async () => {
  const { ana, tablet } = await people();
  await saveRecoveryKey(ana);
  await tablet.sync();
  expect(await tablet.state()).toMatchObject({ lacksAnchor: true });
  await tablet.takeSeals();
  expect(await tablet.state()).not.toHaveProperty('lacksAnchor');
  const { state } = await ana.sync();
  expect(await tablet.publish(await tablet.vault.removeDevice('ana', sdIdIn(state)))).toBeNull();
  expect(await tablet.vault.nudge('ana')).toBeNull();
});

test('lost devices are shut out by a new identity, which the kept ones take over and friends follow unasked', async () => {
  const { ana, tablet, ben, phone, clock } = await people();
  const stolen = phone('ana', 'Stolen');
  expect(await letIn(ana, stolen)).toBeNull();
  await tablet.sync();
  await tablet.takeSeals();
  const lost = [await sdIdOf(stolen)];
  const { sessionId, nonce } = ana.line;
  const reset = await ana.vault.lostOrStolen('ana', { sessionId, nonce }, lost);
  const asked = ana.asked.length;
  expect(await ana.vault.lostOrStolen('ana', { sessionId, nonce }, lost)).toEqual(reset);
  expect(ana.asked).toHaveLength(asked);
  expect(await ana.write('secret-identity-reset', reset)).toBeNull();
  expect(await ana.state()).toMatchObject({ kind: 'certified', epoch: 1, devices: [{}, {}] });

  expect((await tablet.sync()).state).toMatchObject({ kind: 'device', awaitingKey: 'asked' });
  expect(await tablet.vault.alerts('ana')).toMatchObject([{ kind: 'keys-changed' }]);
  await tablet.vault.answerKeysChanged('ana', true);
  await tablet.takeSeals();
  expect(await tablet.state()).toMatchObject({ kind: 'certified', epoch: 1 });

  expect(await ben.follow('ana')).not.toHaveProperty('pendingChange');
  const secret = await write(ben, 'ana', 'For the two', clock.now());
  for (const device of [ana, tablet]) expect(await read(device, 'ben', secret)).toBe('For the two');
  await stolen.sync();
  expect(await read(stolen, 'ben', secret)).toMatch(/^\(/);
  expect((await stolen.takeSeals()).holdsHead).toBe(false);
});

test('a loss that was reported stands when another device changes the list before the server hears of it', async () => {
  const { ana, tablet, phone } = await people();
  const stolen = phone('ana', 'Stolen');
  await letIn(ana, stolen);
  const lost = [await sdIdOf(stolen)];
  const { sessionId, nonce } = ana.line;
  await ana.vault.lostOrStolen('ana', { sessionId, nonce }, lost);
  await tablet.sync();
  await tablet.takeSeals();
  await saveRecoveryKey(tablet);
  await ana.sync();
  const asked = ana.asked.length;
  expect(await ana.vault.heldLost('ana')).toEqual(lost);
  const reset = await ana.vault.lostOrStolen('ana', { sessionId, nonce }, lost);
  expect(ana.asked).toHaveLength(asked);
  expect(await ana.write('secret-identity-reset', reset)).toBeNull();
  expect(await ana.state()).toMatchObject({ kind: 'certified', devices: [{}, {}] });
  expect(await ana.vault.heldLost('ana')).toEqual([]);
});

test('a person who did not change their keys keeps the device from taking the new ones', async () => {
  const { ana, tablet, ben, phone } = await people();
  const third = phone('ana', 'Third');
  await letIn(ana, third);
  const { sessionId, nonce } = ana.line;
  const reset = await ana.vault.lostOrStolen('ana', { sessionId, nonce }, [await sdIdOf(third)]);
  await ana.write('secret-identity-reset', reset);
  await tablet.sync();
  await tablet.vault.answerKeysChanged('ana', false);
  await tablet.takeSeals();
  expect(await tablet.state()).toMatchObject({ kind: 'device' });
  await ben.follow('ana');
  await tablet.follow('ben');
  expect((await write(tablet, 'ben', 'Hm', 1)).sig).toBe('');
  await tablet.vault.answerKeysChanged('ana', true, (await ana.vault.ownHead('ana'))!.aikPub);
  await tablet.takeSeals();
  expect(await tablet.state()).toMatchObject({ kind: 'certified' });
});

test('one false page costs nothing: the real identity returns with all its keys', async () => {
  const { ana, phone, tablet } = await people();
  // Somebody else's identity, shown as this account's.
  const foreign = createPhones().phone('ana', 'Foreign');
  await foreign.setUp();
  await ana.sync(() => foreign.pageOf('ana', {}));
  expect(await ana.state()).toMatchObject({ kind: 'device', displaced: true });
  expect((await ana.sync()).state).toMatchObject({ kind: 'certified' });
  expect(await letIn(ana, phone('ana', 'Third'))).toBeNull();
  expect(await ana.publish(await ana.vault.removeDevice('ana', await sdIdOf(tablet)))).toBeNull();
});

test('a fresh start takes effect after its days, and a device with the old keys can stop it', async () => {
  const { ana, phone, clock, pass, hub, ben } = await people();
  const thief = phone('ana', 'Thief');
  const { sessionId, nonce } = thief.line;
  const request = await thief.vault.resetIdentity('ana', { sessionId, nonce }, 'Thief', 'android');
  expect(await thief.write('secret-identity-reset', request)).toBeNull();
  expect(await thief.state()).toMatchObject({ kind: 'device', pendingReset: true });
  const { pendingReset } = ana.ask('secret-status-req', 'secret-status')! as unknown as {
    pendingReset: { resetId: string; landsAt: number };
  };
  expect(await ana.vault.vetoSig('ana', pendingReset.resetId)).toHaveLength(86);
  expect(await thief.vault.vetoSig('ana', pendingReset.resetId)).toBeNull();

  pass(pendingReset.landsAt - clock.now());
  secretChats.tick!(hub, 0, clock.now());
  expect((await thief.sync()).state).toMatchObject({ kind: 'certified', sole: true });
  expect((await ana.sync()).state).toMatchObject({ kind: 'device', displaced: true });
  await expect(ana.vault.resetIdentity('ana', { sessionId: 's', nonce }, 'Phone', 'android')).rejects.toThrow(
    'displaced',
  );
  expect(await ben.follow('ana')).toMatchObject({ pendingChange: { linked: false } });
});

test('wiping takes the keys and leaves a mark', async () => {
  const { ana } = await people();
  await ana.vault.wipe('ana');
  expect(await ana.state()).toEqual({ kind: 'none' });
  expect([await ana.store.get(heldKey('ana')), await ana.store.get(pinKey('ana', 'ben'))]).toEqual([
    '1',
    null,
  ]);
});
