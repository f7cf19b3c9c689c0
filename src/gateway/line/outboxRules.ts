import type { Frame, OutboxEntry } from '../../vocabulary/chat/outbox';
import { MAX_FRAME_BYTES } from '../../vocabulary/limits';
import { utf8ByteLength } from '../../vocabulary/text';
import type { SentFrames, WithoutLine } from './sentFrames';

export const OUTBOX_MAX_ENTRIES = 50;
/** What was lost so often may itself be what breaks the connection, and then nothing else would work either. */
export const MOST_TRIES = 5;
const OUTBOX_TTL_MS = 24 * 60 * 60 * 1000;
/** How far ahead of the clock an entry may be dated: phones set their time back now and then. */
export const OUTBOX_FUTURE_SKEW_MS = 5 * 60 * 1000;

/** The text to write for a frame, or null when the server would refuse its size. */
export function frameText(frame: Frame): string | null {
  const text = JSON.stringify(frame);
  // No UTF-16 unit takes more than three bytes, so short frames need no counting.
  return text.length * 3 <= MAX_FRAME_BYTES || utf8ByteLength(text) <= MAX_FRAME_BYTES ? text : null;
}

/** What the server would answer to a message or an edit that is too large to be written at all. */
export function tooLongAnswer(frame: Frame): Frame | null {
  const edit = (ref: string): Frame => ({
    type: 'message-edit-rejected',
    ref,
    messageId: frame.messageId,
    reason: 'too-long',
  });
  switch (frame.type) {
    case 'dm-send': {
      const { clientNonce, toUserId } = frame;
      return clientNonce ? { type: 'dm-rejected', clientNonce, toUserId, reason: 'too-long' } : null;
    }
    case 'dm-edit':
      return edit('');
    case 'group-edit':
      return edit(`group:${frame.groupId}`);
    case 'channel-edit':
      return edit(`chan:${frame.channelId}`);
    default:
      return null;
  }
}

export function splitExpiredOutbox(
  entries: readonly OutboxEntry[],
  now: number,
  ttl = OUTBOX_TTL_MS,
): { kept: OutboxEntry[]; dropped: OutboxEntry[] } {
  const kept: OutboxEntry[] = [];
  const dropped: OutboxEntry[] = [];
  for (const entry of entries) {
    const age = now - entry.queuedAt;
    const fresh = Number.isFinite(entry.queuedAt) && age < ttl && age > -OUTBOX_FUTURE_SKEW_MS;
    (fresh ? kept : dropped).push(entry);
  }
  return { kept, dropped };
}

/** Equal for two frames that ask the same, in whatever order their fields stand. */
export function requestKey(frame: Frame): string {
  const fields = Object.entries(frame).filter(([, value]) => value !== undefined);
  return JSON.stringify(fields.sort(([a], [b]) => (a < b ? -1 : 1)));
}

export function dedupeOutbox(
  entries: readonly OutboxEntry[],
  sentFrames: SentFrames,
): { kept: OutboxEntry[]; collapsed: number } {
  const asked = new Set<string>();
  const kept = entries.filter(({ msg }) => {
    if (sentFrames.of(msg.type).without !== 'later') return true;
    const key = requestKey(msg);
    return !asked.has(key) && asked.add(key);
  });
  return { kept, collapsed: entries.length - kept.length };
}

const WORTH: Readonly<Record<WithoutLine, number>> = {
  now: 0,
  later: 0,
  soon: 1,
  repeated: 1,
  once: 1,
  kept: 2,
};

/**
 * The entries that have to go if there are more than `most`: the app's own requests and notes first, what a person
 * wrote and what protects them last.
 */
export function roomFor(
  entries: readonly OutboxEntry[],
  most: number,
  sentFrames: SentFrames,
): readonly OutboxEntry[] {
  const worth = ({ msg }: OutboxEntry) => {
    const { without, outlasts } = sentFrames.of(msg.type);
    return WORTH[without] + (outlasts ? 1 : 0);
  };
  const excess = Math.max(entries.length - most, 0);
  return excess === 0 ? [] : [...entries].sort((a, b) => worth(a) - worth(b)).slice(0, excess);
}

/** Drops what `frame` replaces: joining a call drops a waiting leave, a new answer the one before it. */
export function dropReplaced(
  entries: readonly OutboxEntry[],
  frame: Frame,
  sentFrames: SentFrames,
): readonly OutboxEntry[] {
  const { replaces } = sentFrames.of(frame.type);
  if (!replaces) return entries;
  const { types = [frame.type], about } = replaces;
  const isSame = (other: Frame) => about === undefined || other[about] === frame[about];
  const kept = entries.filter(({ msg }) => !types.includes(msg.type) || !isSame(msg));
  return kept.length === entries.length ? entries : kept;
}
