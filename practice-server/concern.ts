import type { ServerFeatures } from '../src/gateway/contracts';
import type { Frame } from '../src/vocabulary/chat/outbox';
import type { Routes } from './http/routes';
import type { Client, Hub } from './hub';
import type { Account } from './people/accounts';
import type { SocketKind } from './sockets';

export type FrameHandler = (from: Client, frame: Frame, hub: Hub) => void;
/** The frames one concern answers, by type. */
export type FrameHandlers = Readonly<Record<string, FrameHandler>>;

/** One thing the server does, with all that belongs to it. What it remembers is a `part` of the world. */
export interface Concern {
  /** What it answers to signed-in devices. */
  readonly frames?: FrameHandlers;
  readonly routes?: Routes;
  /** Sockets that it serves by itself, by the type of their first frame that is no ping. */
  readonly sockets?: Readonly<Record<string, SocketKind>>;
  /** What a device is told that the server can do. */
  readonly features?: ServerFeatures;
  /** What /practice offers for trying it, as HTML. */
  readonly practiceForm?: string;
  /** What a device is told with its signing in; gets what the device said of itself. */
  greet?(client: Client, hello: Frame, hub: Hub): object;
  welcome?(client: Client, hub: Hub): void;
  farewell?(client: Client, hub: Hub): void;
  /** About once a second, with the time of the last one. */
  tick?(hub: Hub, since: number, now: number): void;
  /** Whether this account, if it is one, may be in a room. Of rooms that aren't its own a concern says nothing. */
  admits?(roomId: string, userId: string | undefined, hub: Hub): boolean | undefined;
  /** Somebody has come into an empty room, or the last one has left it. */
  roomChanged?(roomId: string, isInUse: boolean, hub: Hub): void;
  /** Whom a person meets through it; those see one another's profile and presence, as friends do. */
  companionsOf?(account: Account, hub: Hub): Iterable<string>;
  /** A person has another name or picture, or shares more or less of themselves. */
  renewed?(account: Account, hub: Hub): void;
  /** The person has ended everything that is signed in to the account, but for one device. */
  signedOutElsewhere?(account: Account, hub: Hub): void;
  /** Two people are no longer friends. */
  parted?(one: Account, other: Account): void;
}
