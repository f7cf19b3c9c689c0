import { dmTag } from '../../src/account/notifications/notificationTags';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { Concern } from '../concern';
import { text } from '../fields';
import type { Hub } from '../hub';
import { transfersBetween } from '../media/fileRelay';
import type { Account } from '../people/accounts';
import { callEvents } from './callRecords';
import { dmKey, threadOf, threadsIn } from './chatRecords';
import { type Place, readOf, registerKind, type ThreadKind, threadFrames } from './threadFrames';
import { find, markDelivered } from './threads';

/** Frames that edit, delete or react carry only the message's id, which is looked up in the person's own threads. */
function otherIdOf(me: Account, frame: Frame, hub: Hub): string {
  const named = text(frame, 'toUserId') || text(frame, 'withUserId');
  if (named) return named;
  const messageId = text(frame, 'messageId');
  for (const other of hub.world.accounts.keys()) {
    const thread = threadsIn(hub.world).get(dmKey(me.id, other));
    if (thread && find(thread, messageId)) return other;
  }
  return '';
}

const otherOf = (place: Place, id: string): string => place.names(id).withUserId ?? '';

function deliver(place: Place, fromUserId: string, upToTs: number, hub: Hub): void {
  markDelivered(place.thread, fromUserId, upToTs);
  const byUserId = otherOf(place, fromUserId);
  hub.push([fromUserId], { type: 'dm-receipt', byUserId, state: 'delivered', upToTs });
}

const kind: ThreadKind = registerKind({
  prefix: 'dm',
  messageType: 'dm',
  deleteType: 'dm-delete',
  refPrefix: 'dm',
  refField: 'withUserId',
  locate(me, frame, hub) {
    // The secret threads have frames of the same types.
    if (frame.secret === true) return undefined;
    const other = hub.world.accounts.get(otherIdOf(me, frame, hub));
    if (!other || other.id === me.id) return undefined;
    const friends = me.friends.has(other.id);
    return {
      kind,
      thread: threadOf(hub.world, dmKey(me.id, other.id)),
      ref: `dm:${other.id}`,
      audience: [me.id, other.id],
      names: (reader) => ({ withUserId: reader === me.id ? other.id : me.id }),
      tagFor: (reader) => dmTag(reader === me.id ? other.id : me.id),
      headline: ({ fromUserId, ai }) => (fromUserId === me.id ? me : other).displayName + (ai ? ' (AI)' : ''),
      messageFields: { toUserId: other.id },
      may: { post: friends, attach: friends, react: friends, pin: friends, moderate: false },
    };
  },
  idsOf: (me) => me.friends,
  onRead(_place, me, others, upToTs, hub) {
    const readAt = hub.world.now();
    hub.push(others, { type: 'dm-receipt', byUserId: me.id, state: 'read', upToTs, readAt });
  },
  onPosted(place, message, hub) {
    if (hub.isOnline(otherOf(place, message.fromUserId))) deliver(place, message.fromUserId, message.ts, hub);
  },
  historyExtras(place, readerId, hub, span) {
    const other = otherOf(place, readerId);
    const read = readOf(place.thread, other, readerId, hub.world);
    const calls = callEvents(hub.world, [readerId, other], span);
    const fileTransfers = transfersBetween(hub.world, [readerId, other], span);
    return {
      ...(read ? { readUpTo: read.upTo, readAt: read.at } : {}),
      ...(calls.length ? { callEvents: calls } : {}),
      ...(fileTransfers.length ? { fileTransfers } : {}),
    };
  },
});

export const directMessages: Concern = {
  frames: threadFrames(kind),
  welcome({ account: me }, hub) {
    // The messages that waited for this person have now been delivered.
    for (const other of me.friends) {
      const place = kind.locate(me, { type: '', withUserId: other }, hub);
      const last = place?.thread.messages.findLast((m) => m.fromUserId === other);
      if (place && last && !last.deliveredAt) deliver(place, other, last.ts, hub);
    }
  },
};
