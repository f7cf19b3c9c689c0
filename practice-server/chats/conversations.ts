import type { CallEvent } from '../../src/vocabulary/callRows';
import { previewKindOfMessage } from '../../src/vocabulary/chat/previews';
import type { ConversationSummary } from '../../src/vocabulary/people/people';
import type { Concern } from '../concern';
import { number, text } from '../fields';
import type { Client, Hub } from '../hub';
import type { Account } from '../people/accounts';
import { secretThreadsOf } from '../secret/secretMessages';
import type { World } from '../world';
import { callEvents } from './callRecords';
import { shelfOf } from './chatRecords';
import { type Place, placesOf } from './threadFrames';
import { ALWAYS, type StoredMessage, unreadOf } from './threads';

const PREVIEW_LEN = 200;

function preview(last: StoredMessage): ConversationSummary['lastMessage'] {
  const kind = previewKindOfMessage(last);
  return {
    body: last.body.slice(0, PREVIEW_LEN),
    ...(kind === 'text' ? {} : { kind }),
    fromUserId: last.fromUserId,
  };
}

function summary({ kind, thread, names, audience }: Place, me: Account, world: World): ConversationSummary[] {
  if (kind.prefix === 'channel') return [];
  const last = thread.messages.at(-1);
  // A direct conversation may consist of calls only.
  const lastCall = kind.prefix === 'dm' ? callEvents(world, audience, ALWAYS).at(-1) : undefined;
  const lastActivityTs = last?.ts ?? lastCall?.ts;
  if (lastActivityTs === undefined) return [];
  return [
    {
      kind: kind.prefix,
      id: names(me.id)[kind.refField] ?? '',
      ...unreadOf(thread, me),
      lastActivityTs,
      ...(last && { lastMessage: preview(last) }),
    },
  ];
}

function conversationList({ account: me }: Client, hub: Hub) {
  return {
    type: 'conversation-list',
    conversations: placesOf(me, hub)
      .flatMap((place) => summary(place, me, hub.world))
      .filter((c) => !shelfOf(me).hidden.has(c.id))
      .sort((a, b) => b.lastActivityTs - a.lastActivityTs),
    secretThreads: secretThreadsOf(me, hub),
    mutes: [...shelfOf(me).mutes].map(([convoId, mutedUntil]) => ({ convoId, mutedUntil })),
  };
}

/** For each friend, the last call if it came after all messages: the conversation list contains only messages. */
const lastCalls = ({ account: me }: Client, hub: Hub): CallEvent[] =>
  placesOf(me, hub).flatMap(({ kind, thread, names, audience }) => {
    if (kind.prefix !== 'dm' || shelfOf(me).hidden.has(names(me.id)[kind.refField] ?? '')) return [];
    const from = thread.messages.at(-1)?.ts ?? ALWAYS.from;
    return callEvents(hub.world, audience, { ...ALWAYS, from }).slice(-1);
  });

export const conversations: Concern = {
  frames: {
    'conversation-mute'(from, frame, hub) {
      const convoId = text(frame, 'convoId');
      const mutedUntil = number(frame, 'mutedUntil') ?? 0;
      if (mutedUntil > hub.world.now()) shelfOf(from.account).mutes.set(convoId, mutedUntil);
      else shelfOf(from.account).mutes.delete(convoId);
      hub.push([from.account.id], { type: 'conversation-muted', convoId, mutedUntil });
    },
    'conversation-hide'(from, frame, hub) {
      const convoId = text(frame, 'convoId');
      if (frame.hidden === true) shelfOf(from.account).hidden.add(convoId);
      else shelfOf(from.account).hidden.delete(convoId);
      hub.push([from.account.id], conversationList(from, hub));
    },
  },
  features: { chatSendNonce: true, forwarding: true, jumpToMessage: true },
  welcome(client, hub) {
    client.send(conversationList(client, hub));
    for (const event of lastCalls(client, hub)) client.send({ type: 'call-event', event });
  },
};
