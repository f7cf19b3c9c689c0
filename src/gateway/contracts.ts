import type { IceServer } from '../platform/network/webrtc';
import type { Frame, OutboxEntry } from '../vocabulary/chat/outbox';
import type { SendFailureReason } from '../vocabulary/chat/sendFailures';
import type { SelfUser } from '../vocabulary/people/people';
import type { ServerFeatures } from './line/features';
import type { Send, SentFrames, SentTable } from './line/sentFrames';
import type { PendingChanges } from './pendingChanges';

export type { Frame, IceServer, OutboxEntry, ServerFeatures };

/** The client's record of each sent text, by nonce, until somebody says what became of it. */
export interface KeptSends {
  /** When the text was last written to the socket; undefined while it waits in the outbox. */
  writtenAt(nonce: string): number | undefined;
  /** Drops the text: the server has stored it, or the person discarded it. */
  settle(nonce: string): void;
  /** Keeps the text in the outbox as failed, for the person to retry or discard. */
  fail(nonce: string, reason: SendFailureReason): void;
  /** The server never got the text: it waits to be sent again, under the same nonce. A failed one stays failed. */
  neverArrived(nonce: string): void;
}

/** The part of the gateway client that synchronisers use. */
export interface LiveClient {
  readonly isLive: boolean;
  readonly sends: KeptSends;
  send(frame: Frame): boolean;
  awaitLive(ms: number): Promise<boolean>;
}

export interface GatewayChannel {
  /** Gives a synchroniser its `send`, for the frames of its own table. There is no other way to the server. */
  readonly sender: <Table extends SentTable>(table: Table) => Send<Table>;
  /** The tables of all synchronisers together. */
  readonly sentFrames: SentFrames;
  readonly sends: KeptSends;
  readonly pendingChanges: PendingChanges;
  /** The signed-in user's id. The connection sets this and the client. */
  selfId: string | null;
  client: LiveClient | null;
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
    /** Reads the entries saved for this user and server, and deletes all others. `save` does nothing before that. */
    open(userId: string): Promise<readonly OutboxEntry[]>;
    save(entries: readonly OutboxEntry[]): void;
  };
  onOutboxDrop?(entries: readonly OutboxEntry[]): void;
  /** A change by the person has to wait for the connection. */
  onChangeKept?(): void;
  /** A change by the person was dropped: it had waited too long, the outbox was full, or it broke connections. */
  onChangeLost?(): void;
  /** The connection broke before a change was confirmed that isn't repeated: it may have arrived or not. */
  onChangeInDoubt?(): void;
}

export type SignOutReason = 'auth-failed' | 'expired' | 'revoked';
export type OnGatewayAuth = (self: SelfUser | null, reason?: SignOutReason) => void;

/** What the connection needs of the synchronisers; `createHub` supplies it. */
export interface ConnectionSyncs {
  /** The frame, checked; null when a needed field is missing or wrong. Frames of unknown types come back unchanged. */
  read(frame: Frame): Frame | null;
  /** Hands a checked frame to the synchronisers that handle its type, in their order. */
  offer(frame: Frame): void;
  /** Forgets everything about the account. */
  reset(): void;
  /** Called at each sign-in with the `kept` frames that the server has not confirmed, and the `later` ones that wait. */
  restoreOutbox(entries: readonly OutboxEntry[]): void;
  outboxDropped(entries: readonly OutboxEntry[]): void;
  /** What the app supports, as fields of the hello frame. */
  hello(): object;
}
