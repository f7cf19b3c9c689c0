import type { Attachment } from '../files/media';
import type { DiceKind } from './dice';

export interface Mention {
  readonly userId: string;
  readonly name: string;
  readonly kind?: 'bot';
}

export interface Reaction {
  readonly emoji: string;
  readonly userId: string;
}

export interface ReplyRecord {
  readonly id: string;
  readonly fromUserId?: string;
  readonly fromKind?: 'bot';
  readonly body?: string;
  readonly deleted?: boolean;
}

export interface ForwardRecord {
  readonly authorName: string;
  readonly authorHandle?: string;
  readonly authorKind?: 'bot';
  /** Any other word stands for a conversation of a kind that this version doesn't know. */
  readonly sourceKind: 'dm' | 'group' | 'channel' | (string & {});
  readonly sourceName?: string;
  readonly droppedAttachments?: number;
}

/** The original of a forwarded message: its conversation (`ref`) and its id. */
interface ForwardOf {
  readonly ref: string;
  readonly messageId: string;
}

export interface CommandInteraction {
  readonly userId: string;
  readonly command: string;
  readonly options?: readonly { readonly name: string; readonly value: string | number | boolean }[];
}

/** A stored message of a direct, group or channel conversation, as the server sends it. */
export interface ChatMessage {
  readonly id: string;
  readonly ts: number;
  readonly fromUserId: string;
  readonly fromKind?: 'bot';
  readonly body: string;
  readonly clientNonce?: string;
  readonly toUserId?: string;
  readonly groupId?: string;
  readonly communityId?: string;
  readonly channelId?: string;
  readonly kind?: string;
  readonly editedAt?: number;
  readonly fullLen?: number;
  readonly mentions?: readonly Mention[];
  readonly reactions?: readonly Reaction[];
  readonly pinnedAt?: number;
  readonly pinnedBy?: string;
  readonly replyTo?: ReplyRecord;
  readonly forwardedFrom?: ForwardRecord;
  readonly attachments?: readonly Attachment[];
  readonly deliveredAt?: number;
  readonly ai?: { readonly tokenName: string };
  readonly dice?: { readonly kind: DiceKind; readonly value: number };
  readonly interaction?: CommandInteraction;
  /** The person deleted this message, but the server doesn't know yet. Local only, never sent. */
  readonly leaving?: true;
  /** Present on a secret direct message only; such messages belong to the secret threads. */
  readonly envelope?: unknown;
}

/** The message that the composer replies to. */
export type ReplyTarget = Pick<ChatMessage, 'id' | 'ts' | 'fromUserId' | 'fromKind' | 'body'>;

/** Fields that are sent along with a text, named as in the frame. */
export interface SendExtras {
  readonly replyToId?: string;
  readonly mentions?: readonly Mention[];
  readonly forwardOf?: ForwardOf;
  readonly attachments?: readonly Attachment[];
  readonly [field: string]: unknown;
}

/** Applies one reaction frame; the same message comes back when it changes nothing. */
export function applyReaction(
  message: ChatMessage,
  change: { readonly userId: string; readonly emoji: string; readonly add: boolean },
): ChatMessage {
  const reactions = message.reactions ?? [];
  const isIt = (r: Reaction) => r.userId === change.userId && r.emoji === change.emoji;
  if (reactions.some(isIt) === change.add) return message;
  return {
    ...message,
    reactions: change.add
      ? [...reactions, { emoji: change.emoji, userId: change.userId }]
      : reactions.filter((r) => !isIt(r)),
  };
}
