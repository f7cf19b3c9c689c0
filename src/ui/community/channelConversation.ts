import type { CommandRecent, CommandStatus } from '../../gateway/chats/commandSync';
import type { PrivateReply } from '../../gateway/chats/privateReplies';
import type { MobileGateway } from '../../phone/mobileGateway';
import { derived } from '../../state/live';
import type { Readable } from '../../state/store';
import { subscribeToAll } from '../../state/subscribeToAll';
import type { PendingSend } from '../../vocabulary/chat/pendingRows';
import type {
  Channel,
  Community,
  CommunityBot,
  CommunityMember,
} from '../../vocabulary/community/communities';
import { botActsInChannel, hasPerm, PERM, resolveMask } from '../../vocabulary/community/permissions';
import type { ProfileTarget } from '../../vocabulary/people/people';
import { keptHistory, type LoadedHistories, textCapOf } from '../messages/conversations/keptConversation';
import { roomPeople } from '../messages/conversations/roomPeople';
import { type SlashEntry, slashEntriesForChannel } from '../thread/composer/slashCommands';
import type { BotCommands, Conversation, ConversationMedia, MessageOperations } from '../thread/conversation';
import { conversationRefFor } from '../thread/forward/forwarding';

/** What the channel's screen was given. */
export interface ChannelSurroundings {
  readonly community: Community;
  readonly channel: Channel;
  readonly selfUserId: string;
  readonly sync: MobileGateway;
  readonly media?: ConversationMedia;
  readonly onForward?: MessageOperations['forward'];
  readonly onOpenProfile: (profile: ProfileTarget) => void;
}

const HISTORIES: LoadedHistories = {
  messages: (gateway) => gateway.channelMessages,
  hasMore: (gateway) => gateway.channelHasMore,
  hasMoreNewer: (gateway) => gateway.channelHasMoreNewer,
  landing: (gateway) => gateway.channelJumpTarget,
};

const NO_SENDS: readonly PendingSend[] = [];
const NO_RECENTS: readonly CommandRecent[] = [];
const NO_REPLIES: readonly PrivateReply[] = [];
const NO_MEMBERS: readonly CommunityMember[] = [];

/** One text channel of a community. */
export function channelConversation(given: Readable<ChannelSurroundings>): Conversation {
  const { selfUserId, sync, community, channel, media } = given.get();
  const { id: communityId } = community;
  const { id } = channel;
  const name = () => given.get().channel.name;

  const history = keptHistory(sync, id, HISTORIES, {
    clearLanding: () => sync.clearChannelJumpTarget(id),
    request: () => sync.requestChannelHistory(communityId, id),
    loadOlder: () => sync.loadOlderChannelHistory(communityId, id),
    jumpTo: (messageId) => sync.jumpToChannelMessage(communityId, id, messageId),
    cancelJump: () => sync.cancelChannelJump(id),
    returnToPresent: () => sync.returnChannelToPresent(communityId, id),
    setActive: (isActive) => sync.setActiveChannel(isActive ? { communityId, channelId: id } : null),
    see: (newestId) => sync.seeChannelMessage(id, newestId),
  });

  const membersOf = derived((roster: ReadonlyMap<string, CommunityMember> | undefined) =>
    roster ? [...roster.values()] : NO_MEMBERS,
  );
  const hearing = derived((bots: readonly CommunityBot[] | undefined, here: Channel) =>
    bots?.filter((bot) => botActsInChannel(bot, here)),
  );
  const { people, mentionable } = roomPeople({
    selfUserId,
    history,
    gateway: sync,
    members: () => membersOf(sync.communityRosters.get(communityId)),
    bots: () => given.get().community.bots,
    hearingBots: () => hearing(given.get().community.bots, given.get().channel),
    typing: () => sync.channelTyping.get(id),
    reads: () => sync.channelReads.get(id),
    openProfile: (profile) => given.get().onOpenProfile(profile),
  });

  /** While the rights are not known, what nearly everybody may do is offered and what few may is not. */
  const may = (right: number, unlessKnown: boolean) => {
    const perms = sync.communityPerms.get(communityId);
    return perms ? hasPerm(resolveMask(perms, id), right) : unlessKnown;
  };
  const manages = () => may(PERM.MANAGE_MESSAGES, false);

  const react: MessageOperations['react'] = (...reaction) =>
    sync.reactChannelMessage(communityId, id, ...reaction);
  const pin: MessageOperations['pin'] = (...pinned) => sync.pinChannelMessage(communityId, id, ...pinned);
  const slash = createCommands(given);

  return {
    subscribe: subscribeToAll(sync, given),
    selfUserId,
    ref: conversationRefFor('channel', id),
    get title() {
      return name();
    },
    get emptyText() {
      return `No messages yet in #${name()}.`;
    },
    history,
    people,
    writing: {
      get canPost() {
        return may(PERM.POST, true);
      },
      get canAttach() {
        return may(PERM.ATTACH_FILES, true);
      },
      get placeholder() {
        return `Message #${name()}`;
      },
      get textCap() {
        return textCapOf(sync);
      },
      get mentionCandidates() {
        return mentionable();
      },
      get slash() {
        return slash();
      },
      send: (text, extras) => sync.sendChannelMessage(communityId, id, text, extras),
      sendTyping: (isTyping) => sync.sendChannelTyping(communityId, id, isTyping),
    },
    actions: {
      get react() {
        return may(PERM.ADD_REACTIONS, true) ? react : undefined;
      },
      edit: (...edit) => sync.editChannelMessage(communityId, id, ...edit),
      remove: (messageId) => sync.deleteChannelMessage(communityId, id, messageId),
      get canModerate() {
        return manages();
      },
      get pin() {
        return manages() ? pin : undefined;
      },
      get forward() {
        return given.get().onForward;
      },
    },
    unsent: {
      get sends() {
        return sync.pendingChannelSends.get(id) ?? NO_SENDS;
      },
      retry: (nonce) => sync.retryPendingChannelSend(id, nonce),
      discard: (nonce) => sync.discardPendingChannelSend(id, nonce),
    },
    pins: {
      get records() {
        return sync.channelPins.get(id);
      },
      request: () => sync.requestChannelPins(communityId, id),
    },
    media,
    get longText() {
      return sync.longText;
    },
    privateReplies: {
      get replies() {
        return sync.commands.privateReplies.get(id) ?? NO_REPLIES;
      },
      dismiss: (replyId) => sync.commands.dismissPrivateReply(id, replyId),
    },
  };
}

/** The commands of the bots that listen in the channel; absent where there are none. */
function createCommands(given: Readable<ChannelSurroundings>): () => BotCommands | undefined {
  const { community, channel, sync } = given.get();
  const place = { communityId: community.id, channelId: channel.id };
  const entriesOf = derived((bots: readonly CommunityBot[] | undefined) =>
    slashEntriesForChannel(bots, channel.id),
  );
  const requestRecents = () => sync.commands.requestCommandRecents(place.communityId, place.channelId);
  const dismissStatus = () => sync.commands.dismissCommandStatus(place.channelId);
  const invoke: BotCommands['invoke'] = ({ botId, botName, command }, options) =>
    void sync.commands.invokeCommand({ ...place, botId, botName, command: command.name, options });
  const offered = derived(
    (
      entries: readonly SlashEntry[],
      recents: readonly CommandRecent[],
      status: CommandStatus | undefined,
    ): BotCommands | undefined =>
      entries.length > 0 ? { entries, recents, status, requestRecents, invoke, dismissStatus } : undefined,
  );
  return () =>
    offered(
      entriesOf(given.get().community.bots),
      sync.commands.commandRecents.get(channel.id) ?? NO_RECENTS,
      sync.commands.commandStatus.get(channel.id),
    );
}
