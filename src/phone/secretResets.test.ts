import { afterEach, expect, test, vi } from 'vitest';
import { createHub } from '../gateway/hub';
import { createFakeAppState } from '../platform/doubles/appState';
import { createFakeClock } from '../platform/doubles/clock';
import { createFakeSecureStore } from '../platform/doubles/secureStore';
import { createLookedAt } from '../secretchat/lookedAt';
import { createSecretChatsEngine, vaultOn } from './secretChatsEngine';
import { phoneSecretResets } from './secretResets';

afterEach(() => vi.unstubAllGlobals());

test('while nobody is signed in, each account’s own server is asked about its secret chats, whichever is chosen', async () => {
  const secureStore = createFakeSecureStore();
  const gateway = { sender: () => () => true, clock: createFakeClock() };
  const parts = {
    session: { get: () => ({ serverUrl: 'wss://home.example' }) },
    outbox: { openPersistedSecretOutbox: async () => null, savePersistedSecretOutbox() {} },
    hosts: { secureStore, appState: createFakeAppState(), device: { modelName: async () => null } },
    lookedAt: createLookedAt(secureStore),
  };
  const { synchronisers } = createSecretChatsEngine(gateway as never, parts as never);
  const areas = createHub(synchronisers);
  const features = { secretChats: true, secretText: true };
  areas.offer(areas.read({ type: 'auth-ok', self: { id: 'me', displayName: 'Me' }, features })!);
  await gateway.clock.advance(0);

  const asked: string[] = [];
  vi.stubGlobal('fetch', async (url: string) => {
    asked.push(url);
    return Response.json({ ok: true });
  });
  const { vault } = vaultOn(secureStore);
  vi.spyOn(vault, 'resetCheckSig').mockResolvedValue({ aikPub: 'aik', sig: 'sig' });
  vi.spyOn(vault, 'vetoSig').mockResolvedValue('sig');
  const resets = phoneSecretResets('wss://other.example', secureStore);
  expect(await resets.check('me')).toEqual({ kind: 'none' });
  expect(await resets.veto({ userId: 'me', resetId: 'r', landsAt: 1 })).toBe(true);
  await resets.check('unknown');
  expect(asked).toEqual([
    'https://home.example/secret/reset-check',
    'https://home.example/secret/reset-veto',
    'https://other.example/secret/reset-check',
  ]);
});
