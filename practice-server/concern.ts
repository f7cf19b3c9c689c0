import type { ServerFeatures } from '../src/gateway/contracts';
import type { Frame } from '../src/vocabulary/chat/outbox';
import type { Routes } from './http/routes';
import type { Client, Hub } from './hub';
import type { Account } from './people/accounts';
import type { SocketKind } from './sockets';

export type FrameHandler = (from: Client, frame: Frame, hub: Hub) => void;
/** Handlers by frame type. */
export type FrameHandlers = Readonly<Record<string, FrameHandler>>;

/** One feature of the server with everything that belongs to it. Its data are a `part` of the world. */
export interface Concern {
  /** Handlers for the frames of signed-in devices. */
  readonly frames?: FrameHandlers;
  readonly routes?: Routes;
  /** Kinds of sockets that the concern serves itself, by the type of their first frame. */
  readonly sockets?: Readonly<Record<string, SocketKind>>;
  /** Features that a device is told of at sign-in. */
  readonly features?: ServerFeatures;
  /** The concern's section of the page /practice, as HTML. */
  readonly practiceForm?: string;
  /** Fields added to the answer to a sign-in; `hello` is the frame by which the device signed in. */
  greet?(client: Client, hello: Frame, hub: Hub): object;
  welcome?(client: Client, hub: Hub): void;
  farewell?(client: Client, hub: Hub): void;
  /** Called about once a second; `since` is the time of the last call. */
  tick?(hub: Hub, since: number, now: number): void;
  /** Whether an account, or a device without one, may be in a room; undefined for rooms of other concerns. */
  admits?(roomId: string, userId: string | undefined, hub: Hub): boolean | undefined;
  /** Called when somebody enters an empty room, and when the last one leaves it. */
  roomChanged?(roomId: string, isInUse: boolean, hub: Hub): void;
  /** People whom a person meets through this concern; they see one another's profile and presence, as friends do. */
  companionsOf?(account: Account, hub: Hub): Iterable<string>;
  /** Called when a person's name, picture or privacy settings have changed. */
  renewed?(account: Account, hub: Hub): void;
  /** Called when the person has signed out everything but one device. */
  signedOutElsewhere?(account: Account, hub: Hub): void;
  /** Called when two people are no longer friends. */
  parted?(one: Account, other: Account): void;
}
