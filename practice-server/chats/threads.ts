import {
  applyReaction,
  type ChatMessage,
  type Mention,
  type ReplyRecord,
} from '../../src/vocabulary/chat/messages';
import { MAX_TEXT_LEN } from '../../src/vocabulary/limits';
import { surrogateSafeEnd } from '../../src/vocabulary/text';
import type { Account } from '../people/accounts';

/** One conversation as stored: whole texts, and how far each person has read. */
export interface Thread {
  readonly messages: StoredMessage[];
  /** `unseen`: messages from before the person joined, neither counted as unread nor shown to others as read. */
  readonly reads: Map<string, { upTo: number; at: number; unseen?: true }>;
}

export type StoredMessage = ChatMessage & { readonly id: string };

export const PAGE_SIZE = 50;

export const newThread = (): Thread => ({ messages: [], reads: new Map() });

/** Times rise strictly within a thread, so that they order its messages and a page can start at one. */
export function append(thread: Thread, message: Omit<StoredMessage, 'ts'>, now: number): StoredMessage {
  const stored = { ...message, ts: Math.max(now, (thread.messages.at(-1)?.ts ?? 0) + 1) } as StoredMessage;
  thread.messages.push(stored);
  return stored;
}

export const find = (thread: Thread, id: string): StoredMessage | undefined =>
  thread.messages.find((m) => m.id === id);

export function replace(thread: Thread, message: StoredMessage): void {
  const at = thread.messages.findIndex((m) => m.id === message.id);
  if (at >= 0) thread.messages[at] = message;
}

export function remove(thread: Thread, id: string): boolean {
  const at = thread.messages.findIndex((m) => m.id === id);
  if (at < 0) return false;
  thread.messages.splice(at, 1);
  thread.messages.forEach((m, i) => {
    if (m.replyTo?.id === id) thread.messages[i] = { ...m, replyTo: { id, deleted: true } };
  });
  return true;
}

export interface ReactionChange {
  readonly messageId: string;
  readonly userId: string;
  readonly emoji: string;
  readonly add: boolean;
}

export function react(thread: Thread, change: ReactionChange): boolean {
  const message = find(thread, change.messageId);
  if (!message) return false;
  const next = applyReaction(message, change) as StoredMessage;
  replace(thread, next);
  return next !== message;
}

/** Removes the messages older than `cutoff` and returns them. */
export function dropBefore(thread: Thread, cutoff: number): StoredMessage[] {
  const expired = thread.messages.filter((m) => m.ts < cutoff);
  for (const { id } of expired) remove(thread, id);
  return expired;
}

/** Marks everything that this person wrote up to then as delivered. */
export function markDelivered(thread: Thread, fromUserId: string, upToTs: number): void {
  for (let i = thread.messages.length - 1; i >= 0; i--) {
    const message = thread.messages[i]!;
    if (message.fromUserId !== fromUserId || message.ts > upToTs) continue;
    if (message.deliveredAt) return;
    thread.messages[i] = { ...message, deliveredAt: upToTs };
  }
}

export interface PageRequest {
  readonly before?: number;
  readonly aroundId?: string;
}

/** The time that a page covers. The pages of a thread leave no gap. */
export interface TimeSpan {
  readonly from: number;
  readonly until: number;
}

export const ALWAYS: TimeSpan = { from: 0, until: Number.POSITIVE_INFINITY };

/** The newest page, the one before a time, or one with a message in its middle. */
export function page(thread: Thread, { before, aroundId }: PageRequest, size = PAGE_SIZE) {
  const all = thread.messages;
  let end = all.length;
  if (aroundId !== undefined) {
    const at = all.findIndex((m) => m.id === aroundId);
    if (at >= 0) end = Math.min(all.length, at + size / 2);
  } else if (before !== undefined) {
    const at = all.findIndex((m) => m.ts >= before);
    if (at >= 0) end = at;
  }
  const start = Math.max(0, end - size);
  const span: TimeSpan = {
    from: start ? all[start]!.ts : 0,
    until: all[end]?.ts ?? Number.POSITIVE_INFINITY,
  };
  return { messages: all.slice(start, end), hasMore: start > 0, hasMoreNewer: end < all.length, span };
}

/** Answers to a person's message count as mentions, too. */
export function mentions(message: ChatMessage, userId: string, thread: Thread): boolean {
  if (message.mentions?.some((m) => m.kind !== 'bot' && m.userId === userId)) return true;
  const answered = message.replyTo && find(thread, message.replyTo.id);
  return answered?.fromUserId === userId;
}

/** Mentions by people whom the reader has blocked don't count. */
export function unreadOf(
  thread: Thread,
  { id, blocked }: Pick<Account, 'id' | 'blocked'>,
): { unread: number; mentionUnread: number } {
  const upTo = thread.reads.get(id)?.upTo ?? 0;
  const read = thread.messages.findLastIndex((m) => m.ts <= upTo);
  const waiting = thread.messages.slice(read + 1).filter((m) => m.fromUserId !== id);
  return {
    unread: waiting.length,
    mentionUnread: waiting.filter((m) => !blocked.has(m.fromUserId) && mentions(m, id, thread)).length,
  };
}

export function replyRecord(thread: Thread, id: string): ReplyRecord | undefined {
  const answered = find(thread, id);
  if (!answered) return undefined;
  const { fromUserId, fromKind, body } = answered;
  return { id, fromUserId, ...(fromKind ? { fromKind } : {}), body: cut(body) };
}

export function readMentions(value: unknown): Mention[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((m) =>
    typeof m?.userId === 'string' && typeof m.name === 'string'
      ? [{ userId: m.userId, name: m.name, ...(m.kind === 'bot' ? { kind: 'bot' as const } : {}) }]
      : [],
  );
}

/** The message as people receive it, with long texts cut. Only the echo to its sender has the nonce. */
export function asSent({ clientNonce: _, ...message }: StoredMessage): ChatMessage {
  const { body } = message;
  return body.length > MAX_TEXT_LEN ? { ...message, body: cut(body), fullLen: body.length } : message;
}

const cut = (body: string): string => body.slice(0, surrogateSafeEnd(body, MAX_TEXT_LEN));
