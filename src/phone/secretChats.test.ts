import { expect, test } from 'vitest';
import type { Arrival } from '../account/session/session';
import { b64u } from '../e2e/bytes';
import type { Gateway } from '../gateway/gatewaySyncs';
import { createFakeSecureStore } from '../platform/doubles/secureStore';
import { vaultOn } from '../secretchat/vault/deviceVault';
import { createPhoneSecretChats } from './secretChats';

test('a sign-out ends the right of a new account to set up its secret chats without being asked', async () => {
  const secureStore = createFakeSecureStore();
  const { vault } = vaultOn(secureStore);
  const arrivals: Arrival[] = [];
  const session = { get: () => ({}), takeArrival: () => arrivals.pop() ?? null };
  const phone = createPhoneSecretChats({} as Gateway, { session, hosts: { secureStore } } as never);
  const signUp = async (userId: string) => {
    arrivals.push({ userId, isNewAccount: true, secretLink: null });
    phone.restore();
    await import('./secretChatsEngine');
  };
  const nonce = b64u(new Uint8Array(32));
  const setUp = (userId: string) =>
    vault.createIdentity(
      userId,
      { sessionId: 'session', nonce },
      { label: 'Phone', platform: 'android', silent: true },
    );
  await signUp('ada');
  expect(await setUp('ada')).not.toBeNull();
  await signUp('ben');
  phone.forget();
  await import('./secretChatsEngine');
  expect(await setUp('ben')).toBeNull();
});
