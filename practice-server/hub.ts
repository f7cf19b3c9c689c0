import type { Frame } from '../src/vocabulary/chat/outbox';
import type { Concern } from './concern';
import { Mischief } from './mischief';
import type { Account } from './people/accounts';
import type { Mailbox } from './people/mailbox';
import type { Session } from './people/sessions';
import type { World } from './world';

/** One signed-in socket. */
export interface Client {
  readonly account: Account;
  readonly session: Session;
  presence: string;
  /** The app continues its file transfers in the background. */
  transfers?: boolean;
  mobile: boolean;
  send(frame: Frame): void;
  close(): void;
}

/** Who is connected, and the ways to reach them. */
export class Hub {
  readonly clients = new Set<Client>();
  readonly mischief = new Mischief();

  constructor(
    readonly world: World,
    readonly concerns: readonly Concern[],
    readonly mailbox: Mailbox,
  ) {}

  clientsOf(userId: string): Client[] {
    return [...this.clients].filter((c) => c.account.id === userId);
  }

  isOnline(userId: string): boolean {
    return this.clientsOf(userId).length > 0;
  }

  /** Sends a frame to every device of these people; the frame may differ by reader. */
  push(userIds: Iterable<string>, frame: Frame | ((userId: string) => Frame)): void {
    for (const id of new Set(userIds)) {
      const clients = this.clientsOf(id);
      if (!clients.length) continue;
      const own = typeof frame === 'function' ? frame(id) : frame;
      for (const client of clients) client.send(own);
    }
  }

  pushOthers(from: Client, frame: Frame): void {
    for (const client of this.clientsOf(from.account.id)) if (client !== from) client.send(frame);
  }
}
