import { expect, test } from 'vitest';
import { createMemoryStore } from '../../platform/storage/secureStore';
import { DEFAULT_SERVER_URL } from '../../vocabulary/config';
import { createTokenStore } from './secureTokenStore';

test('the default server is not stored, so that the person follows it', async () => {
  const store = createTokenStore(createMemoryStore());
  for (const none of [null, '', DEFAULT_SERVER_URL]) {
    await store.setServerUrl('wss://other.example');
    expect(await store.getServerUrl()).toBe('wss://other.example');
    await store.setServerUrl(none);
    expect(await store.getServerUrl()).toBe(null);
  }
  await store.setToken('t');
  expect(await store.getToken()).toBe('t');
  await store.clearToken();
  expect(await store.getToken()).toBe(null);
});
