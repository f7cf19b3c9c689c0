// People with phones that have secret chats, at the practice server, all in one process. Frames take a moment to
// arrive, and the test controls the clock.
import { Readable } from 'node:stream';
import { conversations } from '../../../practice-server/chats/conversations';
import { directMessages } from '../../../practice-server/chats/directMessages';
import type { Concern } from '../../../practice-server/concern';
import { gateway as serveGateway } from '../../../practice-server/gateway';
import type { HttpRequest } from '../../../practice-server/http/routes';
import { Hub } from '../../../practice-server/hub';
import { befriend } from '../../../practice-server/people/friends';
import { Mailbox } from '../../../practice-server/people/mailbox';
import { openSession } from '../../../practice-server/people/sessions';
import { dishonestyOf } from '../../../practice-server/secret/dishonesty';
import { resetRoutes } from '../../../practice-server/secret/resets';
import { secretChats } from '../../../practice-server/secret/secretChats';
import { addResident } from '../../../practice-server/seed';
import { createWorld } from '../../../practice-server/world';
import { createHub } from '../../gateway/hub';
import { createFakeClock } from '../../platform/doubles/clock';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { createMemoryStore } from '../../platform/storage/secureStore';
import type { Frame } from '../../vocabulary/chat/outbox';
import { createLimitsLines } from '../limitsLines';
import { createLookedAt } from '../lookedAt';
import { createSecretChats, type SecretChatsHosts } from '../subsystem';
import type { SecretSyncController } from '../sync/controller';
import type { KeptVeto, SecretHttpPost } from '../sync/resets';
import { createVault } from '../vault';
import { accountKey } from '../vault/storeKeys';
import type { SecretConfirmAnswer, SecretConfirmRequest } from '../vault/types';

const STEP_MS = 50;
const STEPS_MAX = 4000;

/** What a phone keeps when its app ends. */
export interface KeptByPhone {
  readonly store: ReturnType<typeof createFakeSecureStore>;
  readonly session: ReturnType<typeof openSession>;
  outbox: unknown;
  vetoes: readonly KeptVeto[];
}

/** `latencyMs` is how long a frame takes each way. */
export function createPeople(latencyMs = 10) {
  const clock = createFakeClock();
  const world = createWorld(() => clock.now());
  const concerns: readonly Concern[] = [conversations, directMessages, secretChats];
  const hub = new Hub(world, concerns, new Mailbox());
  const copy = <T>(frame: T): T => JSON.parse(JSON.stringify(frame));

  /** Advances the clock until `isSo` returns something true. */
  async function until(what: string, isSo: () => unknown): Promise<void> {
    for (let steps = 0; steps < STEPS_MAX; steps++) {
      if (isSo()) return;
      await clock.advance(STEP_MS);
    }
    throw new Error(`It never came to this: ${what}`);
  }

  /** Advances the clock until the action has settled. */
  async function outcome<T>(action: Promise<T>): Promise<T> {
    let isDone = false;
    const end = () => {
      isDone = true;
    };
    action.then(end, end);
    await until('it has an outcome', () => isDone);
    return action;
  }

  const post: SecretHttpPost = async (path, body) => {
    const route = resetRoutes[`POST ${path}` as keyof typeof resetRoutes];
    const request = { body: Readable.from([Buffer.from(JSON.stringify(body))]) };
    const answer = await route(request as unknown as HttpRequest, hub);
    return { status: answer.status, body: JSON.parse(answer.body as string) };
  };

  function person(name: string) {
    const account = addResident(world, name);
    for (const other of world.accounts.values()) if (other !== account) befriend(account, other);
    return account;
  }

  function phone(account: ReturnType<typeof person>, kept?: KeptByPhone) {
    const own: KeptByPhone = kept ?? {
      store: createFakeSecureStore(),
      session: openSession(world, account.id),
      outbox: null,
      vetoes: [],
    };
    const asked: SecretConfirmRequest[] = [];
    const person = { answer: async (_request: SecretConfirmRequest): Promise<SecretConfirmAnswer> => true };
    const vault = createVault({
      store: own.store,
      clock,
      confirm: (request) => {
        asked.push(request);
        return person.answer(request);
      },
    });
    const news: string[] = [];
    const wire: Frame[] = [];
    let line: ReturnType<typeof serveGateway> | null = null;
    let lastWord: string | null = null;
    const send = (frame: Frame): boolean => {
      const over = line;
      if (!over) return false;
      wire.push(frame);
      if (frame.type === lastWord) {
        lastWord = null;
        cut();
      }
      const sent = copy(frame);
      const answer = hub.mischief.answerTo(sent);
      clock.setTimer(latencyMs, () => {
        if (line !== over) return;
        if (answer) hear(answer);
        else over.receive(sent);
      });
      return true;
    };
    const hosts: SecretChatsHosts = {
      vault,
      setConfirm() {},
      limitsLines: createLimitsLines(createMemoryStore()),
      lookedAt: createLookedAt(own.store),
      keepsKeys: true,
      device: () => ({ label: `${account.displayName}’s phone`, platform: 'android' }),
      serverUrl: () => 'ws://practice',
      postTo: () => post,
      vetoes: {
        load: async () => own.vetoes,
        save: async (vetoes) => {
          own.vetoes = vetoes;
        },
      },
      appState: { onChange: () => () => {} },
      outbox: {
        load: async () => own.outbox,
        save: (record) => {
          own.outbox = copy(record);
        },
      },
      onIncoming: (_peerId, row) => void news.push(row.body),
      onReadElsewhere: () => {},
    };
    const secret = createSecretChats({ sender: () => send, clock }, hosts);
    const areas = createHub(secret.synchronisers);

    /** All frames from the server. */
    const heard: Frame[] = [];
    const hear = (frame: Frame): void => {
      heard.push(frame);
      const read = areas.read(frame);
      if (read) areas.offer(read);
    };

    function connect(): void {
      const opened = serveGateway(
        {
          send(frame) {
            const told = copy(frame);
            clock.setTimer(latencyMs, () => {
              if (line === opened) hear(told);
            });
          },
          close: () => {
            if (line === opened) line = null;
          },
        },
        hub,
      );
      line = opened;
      send({ type: 'hello', sessionToken: own.session.token, platform: 'android', ...areas.hello() });
    }

    function cut(): void {
      const lost = line;
      line = null;
      lost?.closed?.(true);
    }

    connect();
    const identity = secret.synchronisers.secretIdentity.api.controller;
    const chats = secret.synchronisers.secretDms.api.controller;
    return {
      id: account.id,
      account,
      vault,
      hosts,
      asked,
      person,
      news,
      wire,
      heard,
      hear,
      kept: own,
      identity,
      chats,
      connect,
      cut,
      /** The connection breaks as the next frame of this type is sent, so that it never arrives. */
      cutAt(type: string) {
        lastWord = type;
      },
      /** The texts of a thread, as the person reads them. */
      reads: (peerId: string): string[] =>
        (chats.state.byPeer.get(peerId)?.messages ?? [])
          .filter(({ secretRow }) => secretRow.kind !== 'control')
          .map(({ body, secretRow }) => (secretRow.state === 'ok' ? body : `[${secretRow.state}]`)),
      end() {
        cut();
        areas.dispose();
      },
    };
  }

  const isReady = ({ identity }: { readonly identity: SecretSyncController }): boolean =>
    identity.state.ownSettled && identity.state.claimed && identity.state.vault?.kind === 'certified';

  /** A person whose one phone has its secret chats set up. */
  async function settled(name: string) {
    const made = phone(person(name));
    await until(`${name} is signed in`, () => made.identity.state.ownSettled);
    if ((await outcome(made.identity.identity.setUp())) !== 'ok') throw new Error('The setup failed');
    await until(`${name} is set up`, () => isReady(made));
    return made;
  }

  /** The second phone shows a code, which is typed on the first one. */
  async function approve(first: ReturnType<typeof phone>, second: ReturnType<typeof phone>) {
    await until('it is signed in', () => second.identity.state.ownSettled);
    await outcome(second.identity.joining.join());
    const { run } = second.identity.state;
    const code = (run?.role === 'newcomer' && run.code) || '';
    await outcome(first.identity.approving.approve({ kind: 'code', code }));
  }

  /** Another phone of the same person. */
  async function letIn(first: ReturnType<typeof phone>, second = phone(first.account)) {
    await approve(first, second);
    await until('it is let in', () => isReady(second) && first.identity.state.run?.phase === 'done');
    return second;
  }

  return {
    clock,
    world,
    hub,
    lies: dishonestyOf(hub),
    until,
    outcome,
    person,
    phone,
    settled,
    approve,
    letIn,
    isReady,
  };
}

/** Changes what a closed phone has stored, as an earlier version of the app or a thief might have. */
// biome-ignore lint/suspicious/noExplicitAny: it stands for any version
export async function changeStored({ kept, id }: Phone, change: (record: any) => unknown): Promise<void> {
  const record = JSON.parse((await kept.store.get(accountKey(id)))!);
  await change(record);
  await kept.store.set(accountKey(id), JSON.stringify(record));
}

export type People = ReturnType<typeof createPeople>;
export type Phone = ReturnType<People['phone']>;
