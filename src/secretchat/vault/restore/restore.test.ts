import { expect, test } from 'vitest';
import { SECRET_LINKS_MAX } from '../../../e2e/limits';
import type { RosterPage } from '../../../e2e/roster/rosterTypes';
import { openAnyRoster } from '../../../e2e/roster/rosterV2';
import { signResetLink } from '../../../e2e/roster/statements';
import { letIn } from '../doubles/linking';
import { read, type Sent, write } from '../doubles/messages';
import { createPhones, type Phone, type Phones } from '../doubles/phones';
import { restore, saveRecoveryKey } from '../doubles/restoring';
import { secretBytes } from '../record';
import { accountKey } from '../storeKeys';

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

/** The phone's account gets a new identity, as another of its phones is lost. */
async function renew(phone: Phone, lost: Phone): Promise<void> {
  expect(await letIn(phone, lost)).toBeNull();
  const { sdId } = (await lost.state()) as { readonly sdId: string };
  const { sessionId, nonce } = phone.line;
  const reset = await phone.vault.lostOrStolen(phone.userId, { sessionId, nonce }, [sdId]);
  expect(await phone.write('secret-identity-reset', reset)).toBeNull();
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
  expect(fresh.asked.at(-1)).toMatchObject({ kind: 'restore', stale: false });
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

test('a recovery key works however often the last device has left', async () => {
  const { ana, ben, code, phone } = await withRecoveryKey();
  let last = ana;
  for (let left = 0; left <= SECRET_LINKS_MAX + 1; left++) {
    expect(await last.publish(await last.vault.removeSelf('ana'))).toBeNull();
    last = phone('ana', 'New phone');
    expect(await restore(last, code)).toBe('ok');
  }
  // The server deletes what all phones say they have taken over, so this one must not say it of keys that it can't judge.
  expect(await last.walkKeychain()).toMatchObject({ acked: [expect.any(String)] });
  // For a friend who was away all the time, this is a change of keys like any other.
  const pin = await ben.follow('ana');
  expect(pin).toMatchObject({ pendingChange: {} });
  expect(pin?.tampered).toBeUndefined();
  // So many identities can't all be learned, and the friend's phone doesn't ask for them for ever.
  await ben.vault.acceptChange('ben', 'ana');
  await ben.follow('ana');
  expect(await ben.vault.contactPast('ben', 'ana')).toBeNull();
  // Other devices can keep the key, too.
  const tablet = phone('ana', 'Tablet');
  expect(await letIn(last, tablet)).toBeNull();
  const { sdId } = (await last.state()) as { readonly sdId: string };
  expect(await tablet.publish(await tablet.vault.removeDevice('ana', sdId))).toBeNull();
  expect(await restore(phone('ana', 'New phone'), code)).toBe('ok');
});

test('a phone whose restore landed unheard, before a fresh start was tried, can let others in', async () => {
  const { code, phone } = await withRecoveryKey();
  const fresh = phone('ana', 'New phone');
  const unheard = async (type: string, frame: object | null) => {
    fresh.ask(type, 'secret-result', frame!);
    return null;
  };
  await restore({ ...fresh, write: unheard }, code);
  await fresh.vault.resetIdentity('ana', fresh.line, 'New phone', 'android');
  await fresh.sync();
  expect(await letIn(fresh, phone('ana', 'Tablet'))).toBeNull();
});

test('a restored phone learns a friend’s earlier identities, but none that the server makes up', async () => {
  const phones = await withRecoveryKey();
  const { ana, ben, code, clock, phone } = phones;
  const sent: Sent[] = [];
  for (const text of ['first', 'second', 'third']) {
    if (sent.length > 0) await renew(ben, phone('ben', 'Stolen'));
    await ana.follow('ben');
    sent.push(await write(ben, 'ana', `${text} by Ben`, clock.now()));
    sent.push(await write(ana, 'ben', `${text} by Ana`, clock.now()));
  }
  const fresh = phone('ana', 'New phone');
  expect(await restore(fresh, code)).toBe('ok');
  expect(await fresh.vault.seedContact('ana', 'ben', sent.at(-1)!)).toBe(true);

  const newest = fresh.pageOf('ben', {});
  const inbound = newest.inbound!;
  const earlier = fresh.pageOf('ben', { aikPub: inbound.fromAikPub });
  await fresh.vault.applyContactPage('ana', 'ben', newest);
  // An impostor with two identities of their own, of which the first vouches for whatever the server likes.
  const elsewhere = createPhones();
  const impostor = elsewhere.phone('ben');
  await impostor.setUp();
  await impostor.publish(await impostor.vault.upgradeV2('ben'));
  const { aikSk } = JSON.parse((await impostor.store.get(accountKey('ben')))!);
  await renew(impostor, elsewhere.phone('ben', 'Stolen'));
  const second = impostor.pageOf('ben', {});
  const first = impostor.pageOf('ben', { aikPub: second.inbound!.fromAikPub });
  const vouchedFor = (page: RosterPage): RosterPage => {
    const { hash } = openAnyRoster(page.entries[0]!);
    const link = signResetLink(secretBytes(aikSk), 'ben', inbound.toAikPub, hash);
    return { ...page, inbound: { ...inbound, fromAikPub: first.chainAikPub!, link } };
  };
  const lies = [
    [vouchedFor(newest), first],
    [vouchedFor(second), first],
    [{ ...newest, inbound: { ...inbound, link: second.inbound!.link } }, earlier],
    // Hides that the older identity removed a device at last.
    [newest, { ...earlier, entries: earlier.entries.slice(0, -1) }],
  ];
  for (const pages of lies) {
    let ask = await fresh.vault.contactPast('ana', 'ben');
    for (const page of pages) ask = ask && (await fresh.vault.contactPast('ana', 'ben', page));
    expect(ask).toBeNull();
    expect(await fresh.vault.pin('ana', 'ben')).toMatchObject({ epoch: 1, heldAiks: [] });
  }
  expect(await readsAll(fresh, phones, sent)).toEqual(
    ['first', 'second', 'third'].flatMap((text) => [`${text} by Ben`, `${text} by Ana`]),
  );
});
