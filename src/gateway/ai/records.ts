// What the server says about a person's AIs, and about those of their friends.
import type { AiActivityKind, AiReachStatus } from '../../vocabulary/aiTexts';

/** A conversation that an AI may write to. */
export type ConversationTarget =
  | { readonly kind: 'dm'; readonly userId: string }
  | { readonly kind: 'group'; readonly groupId: string }
  | { readonly kind: 'channel'; readonly communityId: string; readonly channelId: string };

export type PlaceTarget = Exclude<ConversationTarget, { readonly kind: 'dm' }>;

/** What a person may change about a token. */
export interface AiTokenSettings {
  /** Bits of `AI_CAP`. */
  readonly caps: number;
  readonly askFirst: boolean;
  /** The friends it may message; null for everyone who allows it. */
  readonly recipients: readonly string[] | null;
  readonly places: readonly PlaceTarget[];
}

export interface AiToken extends Partial<AiTokenSettings> {
  readonly id: string;
  readonly name: string;
  readonly createdAt: number;
  readonly lastUsedAt?: number | null;
  readonly expiresAt?: number | null;
}

export interface AiTokenReveal {
  readonly token: AiToken;
  /** Sent once, shown once, kept nowhere. */
  readonly secret: string;
}

/** Whether a friend's AI may message this person. */
export interface AiPermission {
  readonly fromUserId: string;
  readonly state: 'pending' | 'allowed' | 'off' | 'declined';
  readonly requestedAt: number;
  readonly decidedAt?: number | null;
  readonly quiet: boolean;
  /** Whether that AI may see this person's presence; absent counts as true. */
  readonly seePresence?: boolean;
  /** Messages that wait for the person's answer, and when they are deleted without one. */
  readonly held?: number;
  readonly dropsAt?: number;
}

export interface AiActivityEntry {
  readonly id: string;
  readonly tokenId: string;
  readonly tokenName: string;
  readonly kind: AiActivityKind | (string & {});
  readonly target: string;
  readonly count: number;
  readonly at: number;
}

export interface AiDraft {
  readonly id: string;
  readonly target: ConversationTarget;
  readonly tokenName: string;
  readonly body: string;
}

export interface AiDraftResult {
  readonly draftId: string;
  readonly outcome: string;
  readonly message?: string;
}

/** Says what became of a draft that is no longer there. */
export interface AiDraftNotice extends AiDraftResult {
  readonly target: ConversationTarget;
  readonly at: number;
}

export interface AiStatus {
  readonly presence: string;
  readonly tokenName: string;
  readonly at: number;
}

export interface AiReachEntry {
  readonly userId: string;
  readonly status: AiReachStatus | (string & {});
}

export interface AiAskResult {
  readonly outcome: string;
  readonly message?: string;
  /** The friend can't be asked again. */
  readonly final?: true;
}
