import type { Clock } from '../platform/clock';
import type { Friend } from '../vocabulary/people/people';
import type { GatewayChannel, Holder } from './contracts';
import type { Synchroniser } from './synchroniser';

/** By the name under which the phone offers their api, in the order in which they hear frames. */
export type Synchronisers = Readonly<Record<string, Synchroniser<object>>>;

export type ApisOf<Syncs extends Synchronisers> = { readonly [Name in keyof Syncs]: Syncs[Name]['api'] };

/** What every synchroniser can stand on: the line to the server, and who the account knows. */
export interface GatewayBase extends Pick<GatewayChannel, 'sender' | 'sends' | 'selfIdRef' | 'unheard'> {
  readonly clock: Clock;
  readonly isLive: () => boolean;
  /** True once the connection is live, false when the time has passed first. */
  readonly awaitLive: (ms: number) => Promise<boolean>;
  /** The friends and the blocked people, already as the frame says that is being handled. */
  readonly friendsRef: Readonly<Holder<readonly Friend[]>>;
  readonly blockedIdsRef: Readonly<Holder<ReadonlySet<string>>>;
}

/** A part of the app beyond the chats (calls, media, a company's time) as the phone takes it in. */
export interface Subsystem<Syncs extends Synchronisers = Synchronisers> {
  readonly synchronisers: Syncs;
  /** Brings back what the end of the app has cut off, once it is known whose account this is. */
  restore?(): void;
  /** Deletes what the device keeps of the account, at sign-out. */
  forget?(): void | Promise<void>;
  /**
   * Lets go of the account at once, and leaves what no server has for the next time that the same person signs in.
   * Without it, all is deleted when a session expires.
   */
  setAside?(): void;
  /** Whether something is under way that a new start of the app would cut off. */
  isAtWork?(): boolean;
  dispose?(): void;
}
