import { expect, test } from 'vitest';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { createVaultStore } from './deviceVault';
import { accountKey, heldKey } from './storeKeys';

test('the phone knows for which accounts it holds keys, also after a damaged list', async () => {
  const secure = createFakeSecureStore({ 'rozerivu.secret.accounts': '{"not":"a list"}' });
  const store = createVaultStore(secure);
  expect(await store.accounts()).toEqual([]);
  for (const key of [accountKey('a.b'), accountKey('a.b'), heldKey('c'), accountKey('d')]) {
    await store.set(key, 'x');
  }
  expect(await store.accounts()).toEqual(['a.b', 'd']);
  await store.delete(accountKey('a.b'));
  expect(await store.accounts()).toEqual(['d']);
  expect(await store.get(accountKey('d'))).toBe('x');
  secure.broken = true;
  await expect(store.set(accountKey('e'), 'x')).rejects.toThrow('SecureStore');
  expect(await store.accounts()).toEqual([]);
});

test('values that were read are cached, and values that could not be written are not', async () => {
  const secure = createFakeSecureStore({ 'rozerivu.secret.pin.a.b': 'old' });
  const store = createVaultStore(secure);
  expect(await store.get('pin.a.b')).toBe('old');
  secure.broken = true;
  expect(await store.get('pin.a.b')).toBe('old');
  await expect(store.set('pin.a.b', 'new')).rejects.toThrow('SecureStore');
  await expect(store.get('pin.a.b')).rejects.toThrow('SecureStore');
  secure.broken = false;
  expect(await store.get('pin.a.b')).toBe('old');
  const written = store.set('pin.a.b', 'new');
  expect(await store.get('pin.a.b')).toBe('new');
  await written;
  await store.delete('pin.a.b');
  expect(await store.get('pin.a.b')).toBeNull();
});
