import { expect, test } from 'vitest';
import { letIn } from '../doubles/linking';
import { read, type Sent, write } from '../doubles/messages';
import { createPhones, type Phone, type Phones } from '../doubles/phones';
import { restore, saveRecoveryKey } from '../doubles/restoring';

async function withRecoveryKey() {
  const phones = createPhones();
  const [ana, ben] = [phones.phone('ana'), phones.phone('ben')];
  for (const phone of [ana, ben]) {
    await phone.setUp();
    await phone.publish(await phone.vault.upgradeV2(phone.userId));
  }
  const code = await saveRecoveryKey(ana);
  await ana.follow('ben');
  await ben.follow('ana');
  return { ...phones, ana, ben, code };
}

/** What the phone reads of all that was written, once the window for seeds is over. */
async function readsAll(phone: Phone, { pass }: Phones, sent: readonly Sent[]): Promise<string[]> {
  await phone.vault.seedEnd('ana');
  pass(1);
  await phone.follow('ben');
  return Promise.all(sent.map((message) => read(phone, 'ben', message)));
}

test('an empty phone gets everything back with the recovery key, also what was written under older keys', async () => {
  const phones = await withRecoveryKey();
  const { ana, ben, code, clock, phone } = phones;
  const sent = [await write(ben, 'ana', 'one', clock.now()), await write(ana, 'ben', 'two', clock.now())];
  const tablet = phone('ana', 'Tablet');
  expect(await letIn(ana, tablet)).toBeNull();
  const view = await tablet.state();
  expect(
    await ana.publish(await ana.vault.removeDevice('ana', view.kind === 'none' ? '' : view.sdId)),
  ).toBeNull();
  await ben.follow('ana');
  sent.push(await write(ben, 'ana', 'three', clock.now()));
  expect(await ana.walkKeychain()).toMatchObject({ holdsHead: true });

  const fresh = phone('ana', 'New phone');
  expect(await restore(fresh, `${code.slice(0, -1)}${code.endsWith('0') ? '1' : '0'}`)).toBe('checksum');
  expect(await restore(fresh, code)).toBe('ok');
  expect(await fresh.state()).toMatchObject({ kind: 'certified', devices: [{ label: 'New phone' }] });
  expect(await readsAll(fresh, phones, sent)).toEqual(['one', 'two', 'three']);
  expect((await ana.sync()).decertified).toBe(true);
});

test('after the last device has left, the recovery key begins a new identity', async () => {
  const phones = await withRecoveryKey();
  const { ana, ben, code, clock, phone } = phones;
  const sent = [await write(ben, 'ana', 'before', clock.now())];
  expect(await ana.publish(await ana.vault.removeSelf('ana'))).toBeNull();
  const fresh = phone('ana', 'New phone');
  expect(await restore(fresh, code)).toBe('ok');
  expect(await fresh.state()).toMatchObject({ kind: 'certified', epoch: 1, sole: true });
  // No device was left to continue, so friends are asked about the new identity, and told that the old one vouched for
  // it.
  expect(await ben.follow('ana')).toMatchObject({ pendingChange: { linked: true } });
  await ben.vault.acceptChange('ben', 'ana');
  expect(ben.asked.at(-1)).toMatchObject({ kind: 'accept', linked: true });
  sent.push(await write(ben, 'ana', 'after', clock.now()));
  expect(await readsAll(fresh, phones, sent)).toEqual(['before', 'after']);
  // The recovery key also works for the new identity, and still leads back to the old one.
  const another = phone('ana', 'Another');
  expect(await restore(another, code)).toBe('ok');
  expect(await readsAll(another, phones, sent)).toEqual(['before', 'after']);
});
