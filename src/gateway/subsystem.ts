import type { Clock } from '../platform/clock';
import type { Friend } from '../vocabulary/people/people';
import type { GatewayChannel } from './contracts';
import type { Synchroniser } from './synchroniser';

/** Synchronisers by the name of their api in the hub, in the order in which frames reach them. */
export type Synchronisers = Readonly<Record<string, Synchroniser<object>>>;

export type ApisOf<Syncs extends Synchronisers> = { readonly [Name in keyof Syncs]: Syncs[Name]['api'] };

/** What every synchroniser can use: the connection, the clock, and the account's friends and blocked people. */
export interface GatewayBase extends Pick<GatewayChannel, 'sender' | 'sends' | 'pendingChanges'> {
  readonly clock: Clock;
  /** The signed-in user's id. */
  readonly selfId: () => string | null;
  readonly isLive: () => boolean;
  /** True once the connection is live, false when the time has passed first. */
  readonly awaitLive: (ms: number) => Promise<boolean>;
  /** Friends and blocked people, already updated by the frame that is being handled. */
  readonly friends: () => readonly Friend[];
  readonly blockedIds: () => ReadonlySet<string>;
}

/** A part of the app beyond the chats (calls, media, a company's time) as the phone takes it in. */
export interface Subsystem<Syncs extends Synchronisers = Synchronisers> {
  readonly synchronisers: Syncs;
  /** Resumes what the end of the app interrupted. Called once it is known whose account this is. */
  restore?(): void;
  /** Deletes what the device keeps of the account, at sign-out. */
  forget?(): void | Promise<void>;
  /**
   * Called when a session expires: forgets the account in memory, and keeps what no server has for the same person's
   * next sign-in. Without this method, `forget` deletes everything.
   */
  setAside?(): void;
  /** Whether something is in progress that a restart of the app would interrupt. */
  isAtWork?(): boolean;
  dispose?(): void;
}
