import type { Frame, OutboxEntry } from '../vocabulary/chat/outbox';
import type { SelfUser } from '../vocabulary/people/people';
import type { ServerFeatures } from './line/features';

export type { Frame, OutboxEntry, ServerFeatures };

/** True when the frame was written to the socket at once; false when it was queued, dropped or refused. */
export type SendFrame = (frame: Frame) => boolean;

export interface Holder<T> {
  current: T;
}

/** The client-side state of one feature area, fed by the server's frames. */
export interface Synchroniser<Api> {
  /** State and actions for the screens: a new object exactly when something shown has changed. */
  readonly api: Api;
  /** `types`: all that it ever acts on. */
  readonly handle: ((frame: Frame) => void) & { readonly types: readonly string[] };
  /** Puts the state of the account back to its beginnings. */
  reset(): void;
  subscribe(listener: () => void): () => void;
  /** Ends timers and registrations for good. */
  dispose(): void;
}

/** What the synchronisers need to know of the gateway client. */
export interface LiveClient {
  readonly isLive: boolean;
  send(frame: Frame): boolean;
  awaitLive(ms: number): Promise<boolean>;
}

export interface GatewayChannel {
  readonly send: SendFrame;
  /** The signed-in user's id. */
  readonly selfIdRef: Holder<string | null>;
  readonly gwRef: Holder<LiveClient | null>;
}

export interface IceServer {
  readonly urls: string | readonly string[];
  readonly username?: string;
  readonly credential?: string;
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
    load(): Promise<readonly OutboxEntry[]>;
    save(entries: readonly OutboxEntry[]): void;
  };
  onOutboxDrop?(entries: readonly OutboxEntry[]): void;
}

export type SignOutReason = 'auth-failed' | 'expired' | 'revoked';
export type OnGatewayAuth = (self: SelfUser | null, reason?: SignOutReason) => void;

export interface FrameHandler {
  readonly name: string;
  readonly handle: (frame: Frame) => void;
}

/** What the connection reads of the synchronisers, always at the moment of use. */
export interface ConnectionSyncs {
  /** Those who act on such frames, in the order in which they are asked. */
  handlersOf(type: string): readonly FrameHandler[];
  readonly resets: readonly { readonly name: string; readonly reset: () => void }[];
  restoreOutbox(entries: readonly OutboxEntry[]): void;
  outboxDropped(entries: readonly OutboxEntry[]): void;
  readonly secret: { readonly controller: { readonly v2Capable: boolean } | null };
  readonly secretDms: { readonly controller: object | null };
}
