// A computer without screens that is signed in to an account. It makes the codes with which phones sign in.

import { gateway } from '../practice-server/gateway';
import type { Account } from '../practice-server/people/accounts';
import { openSession } from '../practice-server/people/sessions';
import type { PracticeServer } from '../practice-server/server';
import { createHub } from '../src/gateway/hub';
import { systemClock as clock } from '../src/platform/clock';
import { createMemoryStore } from '../src/platform/storage/secureStore';
import { createLimitsLines } from '../src/secretchat/limitsLines';
import { createLookedAt } from '../src/secretchat/lookedAt';
import { createSecretChats } from '../src/secretchat/subsystem';
import { createVault } from '../src/secretchat/vault';
import type { Frame } from '../src/vocabulary/chat/outbox';

/** Signs the computer in. It says yes to every question of its secret chats. */
export function startComputer({ hub, world }: PracticeServer, account: Account) {
  const copy = (frame: Frame): Frame => JSON.parse(JSON.stringify(frame));
  const secret = createSecretChats(
    {
      clock,
      sender: () => (frame: Frame) => {
        const sent = copy(frame);
        clock.post(() => line.receive(sent));
        return true;
      },
    },
    {
      setConfirm() {},
      limitsLines: createLimitsLines(createMemoryStore()),
      lookedAt: createLookedAt(createMemoryStore()),
      vault: createVault({ store: createMemoryStore(), clock, confirm: async () => true }),
      keepsKeys: true,
      device: () => ({ label: 'Ada’s computer', platform: 'desktop' }),
      serverUrl: () => '',
      postTo: () => async () => ({ status: 503, body: null }),
      vetoes: { load: async () => [], save: async () => {} },
      appState: { onChange: () => () => {} },
      outbox: { load: async () => null, save() {} },
      onIncoming() {},
      onReadElsewhere() {},
    },
  );
  const areas = createHub(secret.synchronisers);
  const line = gateway(
    {
      send(frame) {
        const told = copy(frame);
        clock.post(() => {
          const read = areas.read(told);
          if (read) areas.offer(read);
        });
      },
      close() {},
    },
    hub,
  );
  const { token } = openSession(world, account.id, 'Ada’s computer', 'desktop');
  line.receive({ type: 'hello', sessionToken: token, platform: 'desktop', ...areas.hello() });
  return secret.synchronisers.secretIdentity.api.controller;
}
