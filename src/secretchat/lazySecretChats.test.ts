import { expect, test } from 'vitest';
import { createPeople } from './doubles/people';
import { createLazySecretChats } from './lazySecretChats';
import { createSecretChats } from './subsystem';

test('frames that arrive before the secret chats’ code has loaded are kept, and it loads only when needed', async () => {
  const people = createPeople();
  const ada = await people.settled('Ada');
  const ben = people.phone(people.person('Ben'));
  let fetched = 0;
  const late = createLazySecretChats(async () => {
    fetched++;
    await new Promise((resolve) => setImmediate(resolve));
    return createSecretChats({ sender: () => () => true, clock: people.clock }, ben.hosts);
  });
  const { secretIdentity, secretDms } = late.synchronisers;
  const both = (frame: { type: string }) => {
    for (const sync of [secretIdentity, secretDms]) if (sync.frames[frame.type]) sync.handle(frame);
  };
  const self = { id: ben.id };
  both({ type: 'auth-ok', self, sessionId: 's', secretNonce: 'n', features: {} } as { type: string });
  expect([fetched, secretDms.api.state]).toEqual([0, null]);
  const features = { secretChats: true, secretText: true };
  both({ type: 'auth-ok', self, sessionId: 's', secretNonce: 'n', features } as { type: string });
  both({
    type: 'conversation-list',
    secretThreads: [{ id: ada.id, lastActivityTs: 5, unread: 2 }],
  } as { type: string });
  await people.until('the code is there', () => secretDms.api.state);
  expect(fetched).toBe(1);
  expect(secretIdentity.api.state?.enabled).toBe(true);
  expect(secretDms.api.state?.threads).toMatchObject([{ id: ada.id, unread: 2 }]);
});

test('the late-loaded secret chats take the same frames as the secret chats themselves', () => {
  const people = createPeople();
  const { hosts } = people.phone(people.person('Ada'));
  const real = createSecretChats({ sender: () => () => true, clock: people.clock }, hosts).synchronisers;
  const late = createLazySecretChats(null).synchronisers;
  for (const name of ['secretIdentity', 'secretDms'] as const) {
    expect(Object.keys(late[name].frames).sort()).toEqual(Object.keys(real[name].frames).sort());
  }
});
