import type { IceServer } from '../platform/webrtc';
import type { Frame, OutboxEntry } from '../vocabulary/chat/outbox';
import type { SendFailureReason } from '../vocabulary/chat/sendFailures';
import type { SelfUser } from '../vocabulary/people/people';
import type { ServerFeatures } from './line/features';
import type { Send, SentFrames, SentTable } from './line/sentFrames';
import type { Unheard } from './unheard';

export type { Frame, IceServer, OutboxEntry, ServerFeatures };

export interface Holder<T> {
  current: T;
}

/** What the client keeps of the texts that were sent, by their nonces, until somebody says what became of them. */
export interface KeptSends {
  /** When a text was last written; undefined while it waits. */
  writtenAt(nonce: string): number | undefined;
  /** It is stored, or the person has let go of it. */
  settle(nonce: string): void;
  /** It stays, and waits for the person. */
  fail(nonce: string, reason: SendFailureReason): void;
  /** It never arrived, and goes out again under its nonce. */
  sendAgain(nonce: string): void;
}

/** What the synchronisers need to know of the gateway client. */
export interface LiveClient {
  readonly isLive: boolean;
  readonly sends: KeptSends;
  send(frame: Frame): boolean;
  awaitLive(ms: number): Promise<boolean>;
}

export interface GatewayChannel {
  /** Gives an area its `send`, for the frames of its own table. There is no other way to the server. */
  readonly sender: <Table extends SentTable>(table: Table) => Send<Table>;
  /** All that the areas may send. */
  readonly sentFrames: SentFrames;
  /** The signed-in user's id. */
  readonly selfIdRef: Holder<string | null>;
  readonly gwRef: Holder<LiveClient | null>;
  readonly sends: KeptSends;
  readonly unheard: Unheard;
}

/** What the phone supplies to the gateway connection. */
export interface GatewayAdapter {
  readonly joinToken?: string;
  getSessionToken(): Promise<string | null>;
  onSessionToken?(token: string): Promise<boolean>;
  getAppVersion?(): Promise<string | null>;
  getAppBuild?(): string | null;
  getDeviceLabel?(): Promise<string | null>;
  getPresence?(): string;
  readonly platform: string;
  readonly mediaKinds?: readonly string[];
  readonly drawsLongText?: boolean;
  readonly stunServers: readonly IceServer[];
  onUpdateAvailable?(version: string): void;
  readonly outbox?: {
    /** What was saved of this user on this server. What is saved of anybody else goes; saves count from now on. */
    open(userId: string): Promise<readonly OutboxEntry[]>;
    save(entries: readonly OutboxEntry[]): void;
  };
  onOutboxDrop?(entries: readonly OutboxEntry[]): void;
  /** What the person has just done waits for the connection. */
  onChangeKept?(): void;
  /** What the person did earlier has waited for too long, or had to make room, and won't happen. */
  onChangeLost?(): void;
  /** The line broke under something that the person did, and that is not repeated: nobody knows whether it arrived. */
  onChangeInDoubt?(): void;
}

export type SignOutReason = 'auth-failed' | 'expired' | 'revoked';
export type OnGatewayAuth = (self: SelfUser | null, reason?: SignOutReason) => void;

/** What the connection reads of the synchronisers, always at the moment of use. */
export interface ConnectionSyncs {
  /** The frame as it may be used; null when it can't be. A type that nobody knows stays as it came. */
  read(frame: Frame): Frame | null;
  /** Hands a frame that was read to those who act on its type, in their order. */
  offer(frame: Frame): void;
  /** Puts the state of the account back to its beginnings. */
  reset(): void;
  /** Given at each sign-in: the texts, and what else somebody settles, whose fate is open. */
  restoreOutbox(entries: readonly OutboxEntry[]): void;
  outboxDropped(entries: readonly OutboxEntry[]): void;
  /** What the app can do, as fields of the hello. */
  hello(): object;
}
