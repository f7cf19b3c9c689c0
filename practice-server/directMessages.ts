import type { Frame } from '../src/vocabulary/outbox';
import type { Client, Concern, Hub } from './hub';
import { type Place, registerKind, type ThreadKind, threadFrames } from './threadFrames';
import { find, unreadOf } from './threads';
import { dmKey, text, threadOf } from './world';

/** Edits, deletions and reactions name only the message: it is looked for among the sender's own threads. */
function otherIdOf(from: Client, frame: Frame, hub: Hub): string {
  const named = text(frame, 'toUserId') || text(frame, 'withUserId');
  if (named) return named;
  const messageId = text(frame, 'messageId');
  const me = from.account.id;
  for (const other of hub.world.accounts.keys()) {
    const thread = hub.world.threads.get(dmKey(me, other));
    if (thread && find(thread, messageId)) return other;
  }
  return '';
}

const kind: ThreadKind = registerKind('dm', {
  prefix: 'dm',
  messageType: 'dm',
  deleteType: 'dm-delete',
  locate(from, frame, hub): Place | undefined {
    const me = from.account;
    const other = hub.world.accounts.get(otherIdOf(from, frame, hub));
    if (!other || other.id === me.id) return undefined;
    const friends = me.friends.has(other.id);
    return {
      thread: threadOf(hub.world, dmKey(me.id, other.id)),
      ref: `dm:${other.id}`,
      audience: [me.id, other.id],
      names: (reader) => ({ withUserId: reader === me.id ? other.id : me.id }),
      messageFields: { toUserId: other.id },
      may: { post: friends, react: friends, pin: friends, moderate: false },
      refusal: 'not-friends',
    };
  },
  readKey: (place, reader) => ({ kind: 'dm', id: place.names(reader).withUserId ?? '' }),
  onRead(place, from, upToTs, hub) {
    if (from.account.profile.readReceipts === false) return;
    const others = place.audience.filter((id) => id !== from.account.id);
    const readAt = hub.world.now();
    hub.push(others, { type: 'dm-receipt', byUserId: from.account.id, state: 'read', upToTs, readAt });
  },
  onPosted(place, message, from, hub) {
    const other = place.names(from.account.id).withUserId ?? '';
    if (!hub.isOnline(other)) return;
    hub.push([from.account.id], {
      type: 'dm-receipt',
      byUserId: other,
      state: 'delivered',
      upToTs: message.ts,
    });
  },
  historyExtras(place, reader) {
    const other = place.names(reader).withUserId ?? '';
    const read = place.thread.reads.get(other);
    return read ? { readUpTo: read.upTo, readAt: read.at } : {};
  },
});

export const directMessages: Concern = {
  frames: threadFrames(kind),
  welcome(client, hub) {
    // What waited for this person has now arrived.
    const me = client.account.id;
    for (const other of client.account.friends) {
      const thread = hub.world.threads.get(dmKey(me, other));
      const last = thread?.messages.filter((m) => m.fromUserId === other).at(-1);
      if (thread && last && unreadOf(thread, me).unread) {
        hub.push([other], { type: 'dm-receipt', byUserId: me, state: 'delivered', upToTs: last.ts });
      }
    }
  },
};
