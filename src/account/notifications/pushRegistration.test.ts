import { expect, test } from 'vitest';
import { createListeners } from '../../platform/listeners';
import { secureStore } from '../../platform/storage/secureStore';
import { createPushRegistration } from './pushRegistration';

const settle = () => new Promise<void>((done) => setTimeout(done));

function setUp() {
  const told: string[] = [];
  let count = 0;
  const asked: { give(): void; fail(): void }[] = [];
  const allowed = createListeners<void>();
  const registration = createPushRegistration(
    {
      registerPushToken: (token, _device, key) =>
        void told.push(`register ${token} with a key of ${key?.length}`),
      unregisterPushToken: (token) => void told.push(`unregister ${token}`),
    },
    {
      getToken: () =>
        new Promise((resolve, reject) => {
          const token = `token${++count}`;
          asked.push({ give: () => resolve(token), fail: () => reject(new Error('no push service')) });
        }),
      onAllowed: allowed.add,
      endTokens: async () => void told.push('end tokens'),
    },
  );
  /** The push service, or the person who is asked for permission, answers the oldest question. */
  const answer = async (how: 'give' | 'fail' = 'give') => {
    asked.shift()![how]();
    await settle();
  };
  return { registration, told, asked, allowed, answer };
}

test('each connection registers the phone anew, and makes up for what failed', async () => {
  const { registration, told, answer } = setUp();
  void registration.connected();
  await answer('fail');
  void registration.connected();
  await answer();
  void registration.connected();
  await answer();
  expect(told).toEqual(['register token2 with a key of 44', 'register token3 with a key of 44']);
});

test('a phone that may show notifications again is registered anew, while somebody is signed in', async () => {
  const { registration, told, asked, allowed, answer } = setUp();
  registration.followPermission();
  void registration.connected();
  await answer();
  allowed.call();
  await answer();
  expect(told).toEqual(['register token1 with a key of 44', 'register token2 with a key of 44']);
  registration.signedOut();
  allowed.call();
  expect(asked).toEqual([]);
});

test('a sign-out ends the tokens on the phone itself; the key goes only when the person signs out', async () => {
  const { registration, told, answer } = setUp();
  void registration.connected();
  await answer();
  const key = await secureStore.get('rozerivu.notifKey');
  registration.signedOut();
  expect(told.slice(1)).toEqual(['unregister token1', 'end tokens']);
  expect(await secureStore.get('rozerivu.notifKey')).toBe(key);
  registration.unregisterNow();
  await settle();
  expect(await secureStore.get('rozerivu.notifKey')).toBeNull();
});

test('a token that comes after its person has left is never registered, the next person’s is', async () => {
  const { registration, told, asked, answer } = setUp();
  void registration.connected();
  registration.signedOut();
  await answer();
  expect(told).toEqual(['end tokens']);
  void registration.connected();
  registration.signedOut();
  void registration.connected();
  await answer();
  await answer();
  expect(told.slice(1)).toEqual(['end tokens', 'register token3 with a key of 44']);
  expect(asked).toEqual([]);
});
