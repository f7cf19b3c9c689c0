import { previewKindOfMessage } from '../../src/vocabulary/chat/previews';
import type { ConversationSummary } from '../../src/vocabulary/people/people';
import type { Concern } from '../concern';
import { number, text } from '../fields';
import type { Client, Hub } from '../hub';
import { secretThreadsOf } from '../secret/secretMessages';
import { shelfOf } from './chatRecords';
import { type Place, placesOf } from './threadFrames';
import { unreadOf } from './threads';

const PREVIEW_LEN = 200;

function summary({ kind, thread, names }: Place, me: string): ConversationSummary[] {
  const last = thread.messages.at(-1);
  if (!last || kind.prefix === 'channel') return [];
  const previewKind = previewKindOfMessage(last);
  return [
    {
      kind: kind.prefix,
      id: names(me)[kind.refField] ?? '',
      ...unreadOf(thread, me),
      lastActivityTs: last.ts,
      lastMessage: {
        body: last.body.slice(0, PREVIEW_LEN),
        ...(previewKind === 'text' ? {} : { kind: previewKind }),
        fromUserId: last.fromUserId,
      },
    },
  ];
}

function conversationList({ account: me }: Client, hub: Hub) {
  return {
    type: 'conversation-list',
    conversations: placesOf(me, hub)
      .flatMap((place) => summary(place, me.id))
      .filter((c) => !shelfOf(me).hidden.has(c.id))
      .sort((a, b) => b.lastActivityTs - a.lastActivityTs),
    secretThreads: secretThreadsOf(me, hub),
    mutes: [...shelfOf(me).mutes].map(([convoId, mutedUntil]) => ({ convoId, mutedUntil })),
  };
}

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
  welcome: (client, hub) => client.send(conversationList(client, hub)),
};
