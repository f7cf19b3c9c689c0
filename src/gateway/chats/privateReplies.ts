// What bots said in a channel to this person alone. The server doesn't keep these messages.

import type { ChatMessage } from '../../vocabulary/chat/messages';
import { withKey, withoutKey } from '../../vocabulary/maps';

const MAX_PRIVATE_REPLIES_PER_CHANNEL = 50;

export interface PrivateReply extends ChatMessage {
  readonly communityId: string;
  readonly channelId: string;
}

/** By channel id, oldest first. */
export type PrivateReplies = ReadonlyMap<string, readonly PrivateReply[]>;

export function addPrivateReply(replies: PrivateReplies, reply: PrivateReply): PrivateReplies {
  const held = replies.get(reply.channelId) ?? [];
  if (held.some(({ id }) => id === reply.id)) return replies;
  const list = [...held, reply].sort((a, b) => a.ts - b.ts);
  return withKey(replies, reply.channelId, list.slice(-MAX_PRIVATE_REPLIES_PER_CHANNEL));
}

export function keepPrivateReplies(
  replies: PrivateReplies,
  keep: (reply: PrivateReply) => boolean,
): PrivateReplies {
  let next = replies;
  for (const [channelId, list] of replies) {
    const kept = list.filter(keep);
    if (kept.length === 0) next = withoutKey(next, channelId);
    else if (kept.length < list.length) next = withKey(next, channelId, kept);
  }
  return next;
}

export const dropPrivateReply = (replies: PrivateReplies, channelId: string, id: string): PrivateReplies =>
  keepPrivateReplies(replies, (reply) => reply.channelId !== channelId || reply.id !== id);
