// The page in which `secretThread.ts` measures: opens the secret chat with a friend.

import { createRoot } from 'react-dom/client';
import { createHub } from '../src/gateway/hub';
import { systemClock } from '../src/platform/clock';
import { randomBytes } from '../src/platform/crypto/crypto';
import {
  ed25519Public,
  ed25519Sign,
  ed25519Verify,
  x25519Public,
  x25519Shared,
} from '../src/platform/crypto/curves';
import { nextTask } from '../src/platform/nextTask';
import { createMemoryStore, createSecureStore } from '../src/platform/storage/secureStore';
import { createLimitsLines } from '../src/secretchat/limitsLines';
import { createLookedAt } from '../src/secretchat/lookedAt';
import { createSecretChats, type SecretChats } from '../src/secretchat/subsystem';
import { createVault } from '../src/secretchat/vault';
import { createVaultStore } from '../src/secretchat/vault/deviceVault';
import { useStore } from '../src/state/hooks/useStore';
import { SecretDmScreen } from '../src/ui/secret/thread/SecretDmScreen';
import type { Frame } from '../src/vocabulary/chat/outbox';
import type { Friend } from '../src/vocabulary/people/people';

export interface SecretThreadSample {
  readonly userId: string;
  readonly sessionId: string;
  readonly friend: Friend;
  /** The contents of this phone's vault. */
  readonly stored: readonly (readonly [key: string, text: string])[];
  /** The server's answers by type of frame; those about a person's devices by user id. */
  readonly answers: Readonly<Record<string, Frame>>;
  readonly count: number;
}

const painted = () => new Promise<void>((done) => requestAnimationFrame(() => setTimeout(done)));

const root = createRoot(document.getElementById('root')!);
const store = createVaultStore(createSecureStore('bench'));

interface OpenChatProps {
  readonly chats: SecretChats['synchronisers'];
  readonly sample: SecretThreadSample;
}

function OpenChat({ chats, sample: { userId, friend } }: OpenChatProps) {
  return (
    <SecretDmScreen
      gateway={{ subscribe: () => () => {}, conversations: { mutes: new Map(), mute() {} } }}
      selfUserId={userId}
      friend={friend}
      identity={useStore(chats.secretIdentity)}
      messages={useStore(chats.secretDms)}
      onBack={() => {}}
      onForwardOut={() => {}}
      onOpenProfile={() => {}}
      presenceLive
    />
  );
}

/** The phone before the chat is opened: signed in, with its own keys checked. */
async function signIn({ userId, sessionId, answers }: SecretThreadSample) {
  const send = (frame: Frame): boolean => {
    const answer = answers[frame.type === 'secret-roster-req' ? String(frame.userId) : frame.type];
    if (answer) setTimeout(() => hear(answer));
    return true;
  };
  const secret = createSecretChats(
    { sender: () => send, clock: systemClock },
    {
      setConfirm() {},
      limitsLines: createLimitsLines(createMemoryStore()),
      lookedAt: createLookedAt(createMemoryStore()),
      vault: createVault({ store, confirm: async () => false }),
      keepsKeys: true,
      device: () => ({ label: 'Phone', platform: 'android' }),
      serverUrl: () => '',
      postTo: () => async () => ({ status: 0, body: null }),
      vetoes: { load: async () => [], save: async () => {} },
      appState: { onChange: () => () => {} },
      outbox: { load: async () => null, save: () => {} },
      onIncoming: () => {},
      onReadElsewhere: () => {},
    },
  );
  const areas = createHub(secret.synchronisers);
  const hear = (frame: Frame) => {
    const read = areas.read(frame);
    if (read) areas.offer(read);
  };
  hear({
    type: 'auth-ok',
    self: { id: userId, username: userId, displayName: userId },
    sessionId,
    secretNonce: 'A'.repeat(43),
    features: { secretChats: true, secretText: true, secretV2: true },
  });
  const { controller } = secret.synchronisers.secretIdentity.api;
  while (!controller.state.ownSettled || !controller.state.claimed) await painted();
  return { secret, end: () => areas.dispose() };
}

const [edSk, xSk, text] = [randomBytes(32), randomBytes(32), randomBytes(600)];
const [edPub, xPub, sig] = [ed25519Public(edSk), x25519Public(xSk), ed25519Sign(edSk, text)];

let phone: Awaited<ReturnType<typeof signIn>> | null = null;

const secretThreadBench = {
  async store({ stored }: SecretThreadSample): Promise<void> {
    for (const [key, value] of stored) await store.set(key, value);
  },
  async signIn(sample: SecretThreadSample): Promise<void> {
    root.render(null);
    phone?.end();
    phone = await signIn(sample);
  },
  /** Resolves when every message can be read; gives the time until those on the screen could, in ms. */
  async open(sample: SecretThreadSample): Promise<number> {
    const { secret } = phone!;
    const { controller } = secret.synchronisers.secretDms.api;
    const isOpen = () => {
      const { messages = [] } = controller.state.byPeer.get(sample.friend.userId) ?? {};
      return messages.length === sample.count && messages.every(({ secretRow }) => secretRow.state === 'ok');
    };
    const start = performance.now();
    const opened = new Promise<void>((done) => {
      controller.subscribe(() => isOpen() && done());
    });
    root.render(<OpenChat chats={secret.synchronisers} sample={sample} />);
    const isSeen = (page: string) => page.includes(`Message ${sample.count}`) && !page.includes('Opening');
    do await painted();
    while (!isSeen(document.body.textContent ?? ''));
    const seen = performance.now() - start;
    await opened;
    await painted();
    return seen;
  },
  /** The curve operations of each message: its signature, the device's public key and their shared secret. */
  async bare(count: number): Promise<void> {
    for (let i = 0; i < count; i++) {
      ed25519Verify(sig, text, edPub);
      x25519Public(xSk);
      x25519Shared(xSk, xPub);
      await nextTask();
    }
  },
};

export type SecretThreadBench = typeof secretThreadBench;

Object.assign(globalThis, { secretThreadBench });
