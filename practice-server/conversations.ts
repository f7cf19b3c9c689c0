import type { ConversationSummary } from '../src/vocabulary/people';
import { groupsOf } from './groups';
import type { Client, Concern, Hub } from './hub';
import { type Thread, unreadOf } from './threads';
import { dmKey, number, text } from './world';

function summary(
  kind: 'dm' | 'group',
  id: string,
  thread: Thread | undefined,
  me: string,
): ConversationSummary[] {
  const last = thread?.messages.at(-1);
  if (!thread || !last) return [];
  return [
    {
      kind,
      id,
      ...unreadOf(thread, me),
      lastActivityTs: last.ts,
      lastMessage: {
        body: last.body.slice(0, 200),
        ...(last.kind ? { kind: last.kind } : {}),
        fromUserId: last.fromUserId,
      },
    },
  ];
}

function conversationList(client: Client, hub: Hub) {
  const { account } = client;
  const all = [
    ...[...account.friends].flatMap((id) =>
      summary('dm', id, hub.world.threads.get(dmKey(account.id, id)), account.id),
    ),
    ...groupsOf(account.id, hub).flatMap((g) =>
      summary('group', g.id, hub.world.threads.get(`group:${g.id}`), account.id),
    ),
  ];
  return {
    type: 'conversation-list',
    conversations: all
      .filter((c) => !account.hidden.has(c.id))
      .sort((a, b) => b.lastActivityTs - a.lastActivityTs),
    mutes: [...account.mutes].map(([convoId, mutedUntil]) => ({ convoId, mutedUntil })),
  };
}

export const conversations: Concern = {
  frames: {
    'conversation-mute'(from, frame, hub) {
      const convoId = text(frame, 'convoId');
      const mutedUntil = number(frame, 'mutedUntil') ?? 0;
      if (mutedUntil > hub.world.now()) from.account.mutes.set(convoId, mutedUntil);
      else from.account.mutes.delete(convoId);
      hub.push([from.account.id], { type: 'conversation-muted', convoId, mutedUntil });
    },
    'conversation-hide'(from, frame, hub) {
      const convoId = text(frame, 'convoId');
      if (frame.hidden === true) from.account.hidden.add(convoId);
      else from.account.hidden.delete(convoId);
      for (const client of hub.clientsOf(from.account.id)) client.send(conversationList(client, hub));
    },
  },
  welcome: (client, hub) => client.send(conversationList(client, hub)),
};
