import { afterEach, expect, test, vi } from 'vitest';
import { createListeners } from '../../platform/listeners';
import { push } from '../../platform/push';
import { secureStore } from '../../platform/secureStore';
import { createPushRegistration } from './pushRegistration';

afterEach(() => vi.restoreAllMocks());

const settle = () => new Promise<void>((done) => setTimeout(done));

async function setUp() {
  const refreshed = createListeners<string>();
  vi.spyOn(push, 'getToken').mockResolvedValue('first');
  vi.spyOn(push, 'onTokenRefresh').mockImplementation(refreshed.add);
  const sent: string[] = [];
  const registration = createPushRegistration({
    registerPushToken: (token, _device, key) =>
      sent.push(`register ${token} with a key of ${key?.length}`) > 0,
    unregisterPushToken: (token) => sent.push(`unregister ${token}`) > 0,
  });
  registration.start();
  await settle();
  const setSignedIn = (signedIn: boolean) => {
    registration.setSignedIn(signedIn);
    return settle();
  };
  return { registration, setSignedIn, refreshed, sent };
}

test('each sign-in and each new token registers once, a forced sign-out keeps the key', async () => {
  const { setSignedIn, refreshed, sent } = await setUp();
  expect(sent).toEqual([]);
  await setSignedIn(true);
  refreshed.call('second');
  await settle();
  expect(sent).toEqual(['register first with a key of 44', 'register second with a key of 44']);
  const key = await secureStore.get('rozerivu.notifKey');
  await setSignedIn(false);
  expect(sent.slice(2)).toEqual(['unregister second']);
  expect(await secureStore.get('rozerivu.notifKey')).toBe(key);
});

test('a sign-out by the person unregisters first and deletes the key, even in the middle of a registration', async () => {
  const { registration, setSignedIn, sent } = await setUp();
  await setSignedIn(true);
  registration.unregisterNow();
  await setSignedIn(false);
  expect(sent.slice(1)).toEqual(['unregister first']);
  void setSignedIn(true);
  registration.unregisterNow();
  await setSignedIn(false);
  expect(sent.slice(2)).toEqual(['unregister first']);
  expect(await secureStore.get('rozerivu.notifKey')).toBeNull();
});
