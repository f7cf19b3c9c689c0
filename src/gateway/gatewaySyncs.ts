import { type Clock, systemClock } from '../platform/clock';
import type { ChatMessage } from '../vocabulary/chat/messages';
import type { ChatPlace } from '../vocabulary/chat/places';
import { aiSends } from './ai/sends';
import { type AiSyncOptions, createAiSync } from './ai/sync';
import type { Belated } from './chats/belatedAlerts';
import { createBotSync } from './chats/botSync';
import { type Chat, createChat } from './chats/chat';
import { createCommandSync } from './chats/commandSync';
import { type ConversationSyncOptions, createConversationSync } from './chats/conversationSync';
import { createDmSync, type DmSyncOptions } from './chats/dmSync';
import { createGroupSync, type GroupSyncOptions } from './chats/groupSync';
import { createLongTextSync } from './chats/longTextSync';
import { createSearchSync } from './chats/searchSync';
import {
  botSends,
  commandSends,
  conversationSends,
  dmSends,
  groupSends,
  longTextSends,
  searchSends,
} from './chats/sends';
import { createEventSync, type EventSyncOptions } from './community/eventSync';
import { communitySends, eventSends } from './community/sends';
import { type CommunitySyncOptions, createCommunitySync } from './community/sync';
import type { GatewayChannel } from './contracts';
import { createFriendSync, type FriendSyncOptions } from './people/friendSync';
import { friendSends, sessionSends } from './people/sends';
import { createSessionSync } from './people/sessionSync';
import type { GatewayBase } from './subsystem';

type Supplied = keyof GatewayBase | 'send';

/** The callbacks and device stores of all synchronisers, without what the gateway supplies itself. */
export interface GatewaySyncOptions
  extends Omit<FriendSyncOptions, Supplied>,
    Omit<DmSyncOptions, Supplied | 'onReadElsewhere'>,
    Omit<GroupSyncOptions, Supplied>,
    Omit<CommunitySyncOptions, Supplied>,
    Omit<EventSyncOptions, Supplied>,
    Omit<ConversationSyncOptions, Supplied>,
    Omit<AiSyncOptions, Supplied> {
  readonly onDmReadElsewhere?: DmSyncOptions['onReadElsewhere'];
}

/** Creates the gateway's own synchronisers; those of the subsystems join them in the hub. */
export function createGatewaySyncs(
  channel: GatewayChannel,
  options: GatewaySyncOptions = {},
  clock: Clock = systemClock,
) {
  const { sender, sends, pendingChanges } = channel;
  const line = {
    sender,
    sends,
    pendingChanges,
    clock,
    selfId: () => channel.selfId,
    isLive: () => channel.client?.isLive ?? false,
    awaitLive: (ms: number) => channel.client?.awaitLive(ms) ?? Promise.resolve(false),
  };
  const people = createFriendSync({ ...options, ...line, send: sender(friendSends) });
  const { friends, blockedIds } = people;
  const base: GatewayBase = { ...line, friends, blockedIds };
  const given = { ...options, ...base };
  const ai = createAiSync({ ...given, send: sender(aiSends) });

  /** Frames reach the synchronisers in this order: `people` first, because the others read its lists. */
  const syncs = {
    people,
    dms: createDmSync({
      ...given,
      send: sender(dmSends),
      onDirectMessage(message: ChatMessage, sender: string, isMention: boolean, belated?: Belated) {
        if (!message.ai || !ai.isQuiet(message.fromUserId)) {
          options.onDirectMessage?.(message, sender, isMention, belated);
        } else if (belated?.insteadOf) options.onMessageGone?.(belated.insteadOf);
      },
      onReadElsewhere: (id: string, upToTs: number) => options.onDmReadElsewhere?.(id, upToTs),
    }),
    groups: createGroupSync({ ...given, send: sender(groupSends) }),
    communities: createCommunitySync({ ...given, send: sender(communitySends) }),
    events: createEventSync({ ...given, send: sender(eventSends) }),
    conversations: createConversationSync({ ...given, send: sender(conversationSends) }),
    sessions: createSessionSync({ ...base, send: sender(sessionSends) }),
    bots: createBotSync({ ...base, send: sender(botSends) }),
    ai,
    search: createSearchSync({ ...base, send: sender(searchSends) }),
    commands: createCommandSync({ ...base, send: sender(commandSends) }),
    longText: createLongTextSync({ ...base, send: sender(longTextSends) }),
  };
  const threadsOf = {
    dm: syncs.dms.threads,
    group: syncs.groups.threads,
    channel: syncs.communities.threads,
  };
  return { ...base, syncs, chat: (place: ChatPlace): Chat => createChat(threadsOf[place.kind], place) };
}

/** What each subsystem is created with. Read the state in `syncs` when it is needed, or subscribe to it. */
export type Gateway = ReturnType<typeof createGatewaySyncs>;
export type GatewaySyncs = Gateway['syncs'];
