import { openDB } from 'idb';
import { expect, test } from 'vitest';
import { createSecureStore } from './secureStore';

const SECRET = 'the session token';

test('values outlive the page, lie sealed on disk and open only under their own name', async () => {
  const name = `secure-${crypto.randomUUID()}`;
  const [first, second] = [createSecureStore(name), createSecureStore(name)];
  // Two tabs start at once: both must end up with the same sealing key.
  await Promise.all([first.set('token', SECRET), second.set('other', '\uFEFFx')]);
  const later = createSecureStore(name);
  expect(await later.get('token')).toBe(SECRET);
  expect(await later.get('other')).toBe('\uFEFFx');
  expect(await later.get('absent')).toBeNull();

  const db = await openDB(name);
  const value = await db.get('values', 'token');
  const raw = new TextDecoder('latin1').decode(value.sealed);
  expect(raw.length).toBe(SECRET.length + 16);
  expect(raw).not.toContain('token');
  expect((await db.get('keys', 'sealing')).extractable).toBe(false);

  await db.put('values', value, 'other');
  await expect(later.get('other')).rejects.toThrow(/SecureStore/);
  await later.delete('token');
  expect(await first.get('token')).toBeNull();
});

test('the last of several writes wins, whatever their sizes', async () => {
  const store = createSecureStore(`secure-${crypto.randomUUID()}`);
  const writes = [store.set('pins', 'x'.repeat(500_000)), store.set('pins', 'last')];
  expect(await store.get('pins')).toBe('last');
  await Promise.all(writes);
});
