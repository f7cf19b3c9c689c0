import { expect, test } from 'vitest';
import { createFakeSecureStore } from '../platform/doubles/secureStore';
import { createOnboarding } from './onboarding';

test('permissions are asked for once in an install, and once more when the store fails', async () => {
  const store = createFakeSecureStore();
  const doneAtStart = async () => {
    const onboarding = createOnboarding(store);
    await onboarding.load();
    const done = onboarding.get();
    onboarding.complete();
    return done;
  };
  expect([await doneAtStart(), await doneAtStart()]).toEqual([false, true]);
  store.broken = true;
  expect(await doneAtStart()).toBe(false);
});
