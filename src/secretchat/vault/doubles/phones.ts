// Phones of several people with their vaults, at the practice server, which responds at once, without a socket.
import { Hub } from '../../../../practice-server/hub';
import { befriend } from '../../../../practice-server/people/friends';
import { Mailbox } from '../../../../practice-server/people/mailbox';
import { openSession } from '../../../../practice-server/people/sessions';
import { secretChats } from '../../../../practice-server/secret/secretChats';
import { lineOf } from '../../../../practice-server/secret/secretRecords';
import { addResident } from '../../../../practice-server/seed';
import { createWorld } from '../../../../practice-server/world';
import type { KeychainRequest } from '../../../e2e/devices/keychain';
import type { RosterAsk, RosterEvent, RosterPage } from '../../../e2e/roster/rosterTypes';
import type { Clock } from '../../../platform/clock';
import { createFakeClock, type FakeClock } from '../../../platform/doubles/clock';
import { createFakeSecureStore } from '../../../platform/doubles/secureStore';
import type { Frame } from '../../../vocabulary/chat/outbox';
import { createVault } from '../index';
import type { SecretConfirmAnswer, SecretConfirmRequest } from '../types';

const PAGES_MAX = 64;

export function createPhones(clock: Clock = createFakeClock()) {
  const world = createWorld(() => clock.now());
  const hub = new Hub(world, [secretChats], new Mailbox());

  function accountOf(userId: string) {
    const known = world.accounts.get(userId);
    if (known) return known;
    const made = addResident(world, userId);
    world.accounts.delete(made.id);
    const account = { ...made, id: userId };
    for (const other of world.accounts.values()) befriend(account, other);
    world.accounts.set(userId, account);
    return account;
  }

  /** A phone of that account. With the store of an earlier one, it is that phone after a restart of its app. */
  function phone(userId: string, label = 'Phone', store = createFakeSecureStore()) {
    const asked: SecretConfirmRequest[] = [];
    const person = { answer: async (_request: SecretConfirmRequest): Promise<SecretConfirmAnswer> => true };
    const vault = createVault({
      store,
      clock,
      confirm: (request) => {
        asked.push(request);
        return person.answer(request);
      },
    });
    const session = openSession(world, accountOf(userId).id);
    let inbox: Frame[] = [];
    const client = {
      account: accountOf(userId),
      session,
      presence: 'online',
      mobile: true,
      send: (frame: Frame) => void inbox.push(JSON.parse(JSON.stringify(frame))),
      close: () => void hub.clients.delete(client),
    };
    hub.clients.add(client);
    const line = { sessionId: session.id, nonce: lineOf(client).nonce };

    /** The server's response to a frame; null when none of that type comes. */
    function ask(type: string, answer: string, fields: object = {}): Frame | null {
      secretChats.frames![type]!(client, { ...fields, type }, hub);
      return taken(answer).at(-1) ?? null;
    }

    function taken(type: string): Frame[] {
      const found = inbox.filter((frame) => frame.type === type);
      inbox = inbox.filter((frame) => frame.type !== type);
      return found;
    }

    const pageOf = (whose: string, { aikPub, sinceEpoch }: RosterAsk) =>
      ask('secret-roster-req', 'secret-roster', {
        userId: whose,
        aikPub,
        sinceEpoch,
      }) as unknown as RosterPage;

    /** Follows the account's own chain as far as the server shows it; returns what happened on the way. */
    async function sync(bend: (page: RosterPage) => RosterPage = (page) => page) {
      const events: RosterEvent[] = [];
      let next: RosterAsk | undefined;
      for (let pages = 0; pages < PAGES_MAX; pages++) {
        const head = next ? null : await vault.ownHead(userId);
        const from = next ?? (head ? { aikPub: head.aikPub, sinceEpoch: head.epoch } : {});
        const step = await vault.applyOwnPage(userId, bend(pageOf(userId, from)));
        events.push(...step.events);
        next = step.ask;
        if (step.needMore) continue;
        const claim = await vault.claim(userId, line);
        if (claim) ask('secret-device-claim', 'secret-claimed', claim);
        return { ...step, events };
      }
      throw new Error('The walk does not end.');
    }

    async function follow(contactId: string) {
      const head = await vault.contactHead(userId, contactId);
      let next: RosterAsk = head ? { aikPub: head.aikPub, sinceEpoch: head.epoch } : {};
      for (let pages = 0; pages < PAGES_MAX; pages++) {
        const step = await vault.applyContactPage(userId, contactId, pageOf(contactId, next));
        if (!step.needMore) {
          let past = await vault.contactPast(userId, contactId);
          while (past) past = await vault.contactPast(userId, contactId, pageOf(contactId, past));
          return vault.pin(userId, contactId);
        }
        next = step.ask ?? { aikPub: step.pin!.aikPub, sinceEpoch: step.pin!.epoch };
      }
      throw new Error('The walk does not end.');
    }

    /** Sends a change and follows the own chain; returns the refusal, or null. */
    async function write(type: string, frame: object | null): Promise<string | null> {
      if (!frame) throw new Error('The vault made nothing to send.');
      const answer = ask(type, 'secret-result', frame)!;
      await sync();
      return answer.ok ? null : String(answer.refused);
    }

    const publish = (frame: object | 'local' | null) =>
      write('secret-roster-publish', frame === 'local' ? null : frame);

    const setUp = async () =>
      write(
        'secret-identity-publish',
        await vault.createIdentity(userId, line, { label, platform: 'android' }),
      );

    /** Takes in the keys that the server holds for this device. */
    async function takeSeals() {
      const { seals } = ask('secret-key-seals-req', 'secret-key-seals')!;
      return vault.openKeySeals(userId, seals);
    }

    function answerKeychain(request: KeychainRequest): unknown {
      const { kind } = request;
      if (kind === 'retained') return ask('secret-hk-retained-req', 'secret-hk-retained');
      const { hkId } = request;
      if (kind === 'put') {
        const { bundle, acks } = request;
        return ask('secret-hk-bundle-put', 'secret-hk-bundle-put-result', {
          hkId,
          ...(bundle && { bundle }),
          openedRetained: acks,
        });
      }
      const bundles: unknown[] = [];
      for (let cursor: unknown; ; ) {
        const page = ask('secret-hk-bundles-req', 'secret-hk-bundles', {
          hkId,
          ...(cursor ? { cursor } : {}),
        })!;
        bundles.push(...(page.bundles as unknown[]));
        cursor = page.cursor;
        if (!cursor) return bundles;
      }
    }

    async function walkKeychain() {
      let step = await vault.keychainStep(userId, { begin: true });
      while ('ask' in step) step = await vault.keychainStep(userId, { answer: answerKeychain(step.ask) });
      return step.done;
    }

    return {
      userId,
      label,
      vault,
      store,
      asked,
      person,
      line,
      ask,
      taken,
      pageOf,
      sync,
      follow,
      write,
      publish,
      setUp,
      takeSeals,
      answerKeychain,
      walkKeychain,
      close: client.close,
      state: () => vault.state(userId),
    };
  }

  /** Advances the fake clock. */
  const pass = (ms: number) => (clock as FakeClock).setNow(clock.now() + ms);

  return { hub, world, clock, pass, phone };
}

export type Phones = ReturnType<typeof createPhones>;
export type Phone = ReturnType<Phones['phone']>;
