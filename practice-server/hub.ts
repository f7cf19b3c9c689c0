import type { Frame } from '../src/vocabulary/chat/outbox';
import type { Account, Session, World } from './world';

/** One signed-in socket. */
export interface Client {
  readonly account: Account;
  readonly session: Session;
  presence: string;
  mobile: boolean;
  /** The call this device is in. */
  call: Call | null;
  send(frame: Frame): void;
  close(): void;
}

/** A running call. Two devices are in the same one when their keys are equal. */
export interface Call {
  readonly key: string;
  readonly roomId: string;
  /** Who hears who is in the call. */
  audience(hub: Hub): Iterable<string>;
  state(readerId: string, participantIds: readonly string[], hub: Hub): Frame;
}

export type FrameHandler = (from: Client, frame: Frame, hub: Hub) => void;
/** The frames one concern answers, by type. */
export type FrameHandlers = Readonly<Record<string, FrameHandler>>;

/** A concern: what it answers, and what it does when devices come and go and time passes. */
export interface Concern {
  readonly frames: FrameHandlers;
  welcome?(client: Client, hub: Hub): void;
  farewell?(client: Client, hub: Hub): void;
  /** About once a second, with the time of the last one. */
  tick?(hub: Hub, since: number, now: number): void;
}

/** Who is connected, and the ways to reach them. */
export class Hub {
  readonly clients = new Set<Client>();

  constructor(readonly world: World) {}

  clientsOf(userId: string): Client[] {
    return [...this.clients].filter((c) => c.account.id === userId);
  }

  isOnline(userId: string): boolean {
    return this.clientsOf(userId).length > 0;
  }

  /** To every device of these people; the frame may differ by reader. */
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
