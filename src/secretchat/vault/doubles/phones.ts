// Phones of several people with their vaults, and the rosters that a server would keep for them.
import { RosterBook } from '../../../../practice-server/secret/rosterBook';
import type { RosterAsk, RosterEvent, RosterPage, SignedRoster } from '../../../e2e/roster/rosterTypes';
import { createFakeClock } from '../../../platform/doubles/clock';
import { createFakeSecureStore } from '../../../platform/doubles/secureStore';
import { SecretVault } from '../index';
import type { SecretConfirmAnswer, SecretConfirmRequest, SecretVaultView } from '../types';

const PAGES_MAX = 64;
export const session = { sessionId: 'session', nonce: 'A'.repeat(43) };

export function createPhones() {
  const book = new RosterBook();
  const clock = createFakeClock();

  /** A phone of that account; another start of the app when it gets the store of an earlier one. */
  function phone(userId: string, label = 'Phone', store = createFakeSecureStore()) {
    const asked: SecretConfirmRequest[] = [];
    const person = { answer: async (_request: SecretConfirmRequest): Promise<SecretConfirmAnswer> => true };
    const vault = new SecretVault({
      store,
      clock,
      confirm: (request) => {
        asked.push(request);
        return person.answer(request);
      },
    });

    /** Follows the own chain as far as the server shows it; gives what happened on the way. */
    async function sync(pageFor = (ask: RosterAsk) => book.page(userId, ask.aikPub, ask.sinceEpoch)) {
      const events: RosterEvent[] = [];
      let ask: RosterAsk | undefined;
      for (let pages = 0; pages < PAGES_MAX; pages++) {
        const head = ask ? null : await vault.ownHead(userId);
        const page: RosterPage = pageFor(
          ask ?? (head ? { aikPub: head.aikPub, sinceEpoch: head.epoch } : {}),
        );
        const step = await vault.applyOwnPage(userId, page);
        events.push(...step.events);
        if (!step.needMore) return { ...step, events };
        ask = step.ask;
      }
      throw new Error('The walk does not end.');
    }

    async function follow(contactId: string) {
      for (let pages = 0, ask: RosterAsk = await headOf(contactId); pages < PAGES_MAX; pages++) {
        const page = book.page(contactId, ask.aikPub, ask.sinceEpoch);
        const step = await vault.applyContactPage(userId, contactId, page);
        if (!step.needMore) return step.pin;
        ask = step.ask ?? { aikPub: step.pin!.aikPub, sinceEpoch: step.pin!.epoch };
      }
      throw new Error('The walk does not end.');
    }

    async function headOf(contactId: string): Promise<RosterAsk> {
      const head = await vault.contactHead(userId, contactId);
      return head ? { aikPub: head.aikPub, sinceEpoch: head.epoch } : {};
    }

    async function setUp(): Promise<SecretVaultView> {
      const made = await vault.createIdentity(userId, session.sessionId, session.nonce, label, 'android');
      book.begin(userId, made!);
      return (await sync()).state;
    }

    /** The server takes the change, and this phone sees it. */
    async function publish(frame: SignedRoster | 'local' | null) {
      if (!frame || frame === 'local') throw new Error('Nothing to publish.');
      const refusal = book.extend(userId, frame);
      if (refusal) throw new Error(`Refused: ${refusal}`);
      return sync();
    }

    return { userId, vault, store, asked, person, sync, follow, setUp, publish };
  }

  return { book, clock, phone };
}

export type Phones = ReturnType<typeof createPhones>;
export type Phone = ReturnType<Phones['phone']>;
