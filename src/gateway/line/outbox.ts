import type { Frame, OutboxEntry } from '../../vocabulary/chat/outbox';
import { MAX_FRAME_BYTES } from '../../vocabulary/limits';
import { utf8ByteLength } from '../../vocabulary/text';
import type { FrameSets } from './frameSets';

export const OUTBOX_MAX_ENTRIES = 50;
export const OUTBOX_TTL_MS = 24 * 60 * 60 * 1000;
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
  { dedupeOnFlush }: Pick<FrameSets, 'dedupeOnFlush'>,
): { kept: OutboxEntry[]; collapsed: number } {
  const asked = new Set<string>();
  const kept = entries.filter(({ msg }) => {
    if (!dedupeOnFlush.has(msg.type)) return true;
    const key = requestKey(msg);
    return !asked.has(key) && asked.add(key);
  });
  return { kept, collapsed: entries.length - kept.length };
}

const ASKED = /-(?:req|read)$/;
const WRITTEN = /-(?:send|edit|create)$/;

/**
 * Those that have to go when there are too many: requests and read marks first, what a person wrote and what
 * protects them last.
 */
export function roomFor(
  entries: readonly OutboxEntry[],
  most: number,
  { dedupeOnFlush, protective, mustArrive }: Pick<FrameSets, 'dedupeOnFlush' | 'protective' | 'mustArrive'>,
): readonly OutboxEntry[] {
  const worth = ({ msg: { type } }: OutboxEntry) => {
    if (mustArrive.has(type)) return 3;
    if (ASKED.test(type) || dedupeOnFlush.has(type)) return 0;
    return WRITTEN.test(type) || protective.has(type) ? 2 : 1;
  };
  const excess = Math.max(entries.length - most, 0);
  return excess === 0 ? [] : [...entries].sort((a, b) => worth(a) - worth(b)).slice(0, excess);
}

/** Without the leave frames that joining the same call again makes pointless. */
export function dropSupersededTeardown(
  entries: readonly OutboxEntry[],
  frame: Frame,
  { callTeardown }: Pick<FrameSets, 'callTeardown'>,
): readonly OutboxEntry[] {
  const rule = callTeardown.get(frame.type);
  if (!rule) return entries;
  const kept = entries.filter(({ msg }) => msg.type !== rule.leave || msg[rule.key] !== frame[rule.key]);
  return kept.length === entries.length ? entries : kept;
}
