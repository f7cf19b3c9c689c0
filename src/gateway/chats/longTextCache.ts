// A small cache of the full texts of long messages, in the order of their last use.

import type { ConversationRef } from '../../vocabulary/chat/places';
import { withoutKey } from '../../vocabulary/maps';

const LONG_TEXT_CACHE_MAX = 20;

/** `editedAt` is the version of a body that is held, or the one asked for; 0 for a message never edited. */
type LongTextEntry = { readonly ref: ConversationRef; readonly editedAt: number } & (
  | { readonly status: 'loading' | 'failed' }
  | { readonly status: 'ready'; readonly body: string }
);

/** "idle" stands for no entry, or for a body older than the version wanted. */
export type LongTextStatus = 'idle' | LongTextEntry['status'];

/** By message id, the least recently touched first. */
export type LongTextCache = ReadonlyMap<string, LongTextEntry>;

/** When a message was last edited; null or undefined if never. */
export type EditedAt = number | null | undefined;

export const EMPTY_LONG_TEXT: LongTextCache = new Map();

/** Moves an entry to the end, and drops the oldest beyond the limit, except those that somebody waits for. */
function touched(cache: LongTextCache, messageId: string, entry: LongTextEntry): LongTextCache {
  const next = new Map(cache);
  next.delete(messageId);
  for (const [id, { status }] of next) {
    if (next.size < LONG_TEXT_CACHE_MAX) break;
    if (status !== 'loading') next.delete(id);
  }
  return next.set(messageId, entry);
}

export function statusOf(cache: LongTextCache, messageId: string, wanted: EditedAt): LongTextStatus {
  const entry = cache.get(messageId);
  if (!entry) return 'idle';
  return entry.status === 'ready' && entry.editedAt < (wanted ?? 0) ? 'idle' : entry.status;
}

export function fullTextOf(cache: LongTextCache, messageId: string, wanted: EditedAt): string | null {
  const entry = cache.get(messageId);
  return entry?.status === 'ready' && entry.editedAt >= (wanted ?? 0) ? entry.body : null;
}

export function cachedVersionOf(cache: LongTextCache, messageId: string): number | null {
  const entry = cache.get(messageId);
  return entry?.status === 'ready' ? entry.editedAt : null;
}

export function needsRequest(cache: LongTextCache, messageId: string, wanted: EditedAt): boolean {
  const status = statusOf(cache, messageId, wanted);
  return status === 'idle' || status === 'failed';
}

export const requested = (
  cache: LongTextCache,
  ref: ConversationRef,
  messageId: string,
  editedAt: EditedAt,
): LongTextCache => touched(cache, messageId, { status: 'loading', ref, editedAt: editedAt ?? 0 });

/** Takes a body that is known without asking, unless a newer one is held. */
export function seeded(
  cache: LongTextCache,
  ref: ConversationRef,
  messageId: string,
  editedAt: number,
  body: string,
): LongTextCache {
  const newer = (cachedVersionOf(cache, messageId) ?? 0) > editedAt;
  return newer ? cache : touched(cache, messageId, { status: 'ready', ref, editedAt, body });
}

/** Takes the server's answer, unless the message was forgotten or a newer body is held. */
export function received(
  cache: LongTextCache,
  answer: { readonly messageId: string; readonly editedAt?: EditedAt; readonly body: string },
): LongTextCache {
  const entry = cache.get(answer.messageId);
  return entry ? seeded(cache, entry.ref, answer.messageId, answer.editedAt ?? 0, answer.body) : cache;
}

export function failed(cache: LongTextCache, messageId: string): LongTextCache {
  const entry = cache.get(messageId);
  return entry?.status === 'loading'
    ? touched(cache, messageId, { status: 'failed', ref: entry.ref, editedAt: entry.editedAt })
    : cache;
}

export const evicted = (cache: LongTextCache, messageId: string): LongTextCache =>
  withoutKey(cache, messageId);

/** Follows an edit: bodies it replaces go, and a request on its way now wants the new version. */
export function edited(cache: LongTextCache, messageId: string, editedAt: number): LongTextCache {
  const entry = cache.get(messageId);
  if (!entry) return cache;
  if (entry.status === 'failed') return evicted(cache, messageId);
  if (entry.editedAt >= editedAt) return cache;
  return entry.status === 'loading'
    ? touched(cache, messageId, { ...entry, editedAt })
    : evicted(cache, messageId);
}
