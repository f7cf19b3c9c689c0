import { expect, test } from 'vitest';
import { read, write } from './doubles/messages';
import { createPhones, type Phone } from './doubles/phones';
import { accountInKey, accountKey, heldKey, pinKey } from './storeKeys';

const create = ({ vault, userId, line }: Phone, silent = false) =>
  vault.createIdentity(userId, line, { label: 'Phone', platform: 'android', silent });

test('a phone makes an identity once, and speaks for the account when the server lists it', async () => {
  const { phone } = createPhones();
  const ana = phone('ana');
  expect(await ana.state()).toEqual({ kind: 'none' });
  const made = await create(ana);
  expect(await create(ana)).toEqual(made);
  expect(await ana.store.get(heldKey('ana'))).toBeNull();
  expect(await ana.write('secret-identity-publish', made)).toBeNull();
  expect(await ana.state()).toMatchObject({ kind: 'certified', epoch: 1, sole: true });
  expect(await ana.store.get(heldKey('ana'))).toBe('1');
  await expect(create(ana)).rejects.toThrow('already holds an identity');
});

test('silently, an identity is made right after a sign-up here, and never where one was known', async () => {
  const { phone, pass } = createPhones();
  const ana = phone('ana');
  ana.vault.noteSignUp('ana');
  pass(15 * 60_000 + 1);
  expect(await create(ana, true)).toBeNull();
  ana.vault.noteSignUp('ana');
  expect(await create(ana, true)).not.toBeNull();
  expect(ana.asked).toEqual([]);
  const ben = phone('ben');
  await ben.store.set(heldKey('ben'), '1');
  ben.vault.noteSignUp('ben');
  expect(await create(ben, true)).toBeNull();
});

async function twoFriends() {
  const phones = createPhones();
  const [ana, ben] = [phones.phone('ana'), phones.phone('ben')];
  await ana.setUp();
  await ben.setUp();
  await ana.follow('ben');
  await ben.follow('ana');
  return { ...phones, ana, ben };
}

test('two people read one another, and the vault signs nothing but what the pins bear out', async () => {
  const { ana, ben, clock } = await twoFriends();
  const hello = await write(ana, 'ben', 'Hello Ben', clock.now());
  expect(await read(ben, 'ana', hello)).toBe('Hello Ben');
  expect(await read(ana, 'ben', hello)).toBe('Hello Ben');
  expect(await ana.vault.signMessage('ana', hello.header, hello.ctHash)).toBe(hello.sig);
  expect(await ben.vault.signMessage('ben', hello.header, hello.ctHash)).toBeNull();
  expect(await ana.vault.signMessage('ana', hello.header, 'short')).toBeNull();
  await ana.store.delete(pinKey('ana', 'ben'));
  expect((await ana.vault.pin('ana', 'ben'))?.tampered?.reason).toBe('unreadable');
  expect(await ana.vault.signMessage('ana', hello.header, hello.ctHash)).toBeNull();
});

test('a scanned code verifies the contact only with the person’s yes', async () => {
  const { ana, ben } = await twoFriends();
  const code = (await ben.vault.safetyQr('ben', 'ana'))!;
  const own = (await ana.vault.safetyQr('ana', 'ben'))!;
  expect((await ana.vault.verifyByScan('ana', 'ben', own)).result).toBe('mismatch');
  expect(ana.asked).toHaveLength(1);
  ana.person.answer = async () => false;
  expect((await ana.vault.verifyByScan('ana', 'ben', code)).result).toBe('declined');
  ana.person.answer = async () => true;
  expect(await ana.vault.verifyByScan('ana', 'ben', code)).toMatchObject({
    result: 'verified',
    pin: { verified: true },
  });
  expect(ana.asked.at(-1)).toMatchObject({ kind: 'verify', contactId: 'ben', scanned: true });
  expect((await ana.vault.setVerified('ana', 'ben', false))?.verified).toBe(false);
});

test('a failed step does not block the next one, and the error of a damaged record does not quote it', async () => {
  const { phone } = createPhones();
  const ana = phone('ana');
  ana.store.broken = true;
  const failed = ana.vault.state('ana');
  await expect(failed).rejects.toThrow('SecureStore');
  ana.store.broken = false;
  expect(await ana.vault.state('ana')).toEqual({ kind: 'none' });
  for (const text of ['{"xSk":"secret', '{"v":2,"userId":"ana"}', '{"v":1,"userId":"ben"}']) {
    await ana.store.set(accountKey('ana'), text);
    await expect(ana.vault.state('ana')).rejects.toThrow(/^vault record$/);
  }
});

test('ids keep apart in the store, whatever is in them', () => {
  const ids = ['a', 'a.b', 'b.c', 'c', 'a..002eb', '.', '__proto__', 'ä b', '2e', '..'];
  const keys = ids.flatMap((one) => ids.map((other) => pinKey(one, other)));
  expect(new Set(keys).size).toBe(keys.length);
  expect(keys.every((key) => /^[\w.-]+$/.test(key))).toBe(true);
  expect(ids.map((id) => accountInKey(accountKey(id)))).toEqual(ids);
  expect(accountKey('user_1-A')).toBe('acct.user_1-A');
});
