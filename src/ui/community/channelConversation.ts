import type { CommandRecent, CommandStatus } from '../../gateway/chats/commandSync';
import type { PrivateReply } from '../../gateway/chats/privateReplies';
import type { MobileGateway } from '../../phone/mobileGateway';
import { derived } from '../../state/live';
import type { Readable } from '../../state/store';
import type { DraftStore } from '../../state/stores/drafts';
import { subscribeToAll } from '../../state/subscribeToAll';
import { type ChatPlace, refOf } from '../../vocabulary/chat/places';
import type {
  Channel,
  Community,
  CommunityBot,
  CommunityMember,
} from '../../vocabulary/community/communities';
import { botActsInChannel, hasPerm, PERM, resolveMask } from '../../vocabulary/community/permissions';
import type { ProfileTarget } from '../../vocabulary/people/people';
import { nameWithinLine } from '../../vocabulary/wordOrder';
import { roomPeople } from '../messages/conversations/roomPeople';
import { textCapOf } from '../messages/conversations/textCap';
import { type SlashEntry, slashEntriesForChannel } from '../thread/composer/slashCommands';
import type { BotCommands, Conversation, ConversationMedia, MessageOperations } from '../thread/conversation';

/** What the channel's screen gets as props, which may change while it is open. */
export interface ChannelSurroundings {
  readonly community: Community;
  readonly channel: Channel;
  readonly selfUserId: string;
  readonly gateway: MobileGateway;
  readonly media?: ConversationMedia;
  readonly drafts?: DraftStore;
  readonly onForward?: MessageOperations['forward'];
  readonly onOpenProfile: (profile: ProfileTarget) => void;
}

const NO_RECENTS: readonly CommandRecent[] = [];
const NO_REPLIES: readonly PrivateReply[] = [];
const NO_MEMBERS: readonly CommunityMember[] = [];

/** A text channel as a conversation, which the thread's screen shows. */
export function channelConversation(given: Readable<ChannelSurroundings>): Conversation {
  const { selfUserId, gateway, community, channel, media, drafts } = given.get();
  const { id: communityId } = community;
  const { id } = channel;
  const name = () => given.get().channel.name;

  const place: ChatPlace = { kind: 'channel', id, communityId };
  const chat = gateway.chat(place);

  const membersOf = derived((roster: ReadonlyMap<string, CommunityMember> | undefined) =>
    roster ? [...roster.values()] : NO_MEMBERS,
  );
  const hearing = derived((bots: readonly CommunityBot[] | undefined, here: Channel) =>
    bots?.filter((bot) => botActsInChannel(bot, here)),
  );
  const { people, mentionable } = roomPeople({
    selfUserId,
    gateway,
    chat,
    members: () => membersOf(gateway.communities.rosters.get(communityId)),
    bots: () => given.get().community.bots,
    hearingBots: () => hearing(given.get().community.bots, given.get().channel),
    openProfile: (profile) => given.get().onOpenProfile(profile),
  });

  /** Undefined until the server has sent the person's rights. */
  const isGranted = (right: number): boolean | undefined => {
    const perms = gateway.communities.perms.get(communityId);
    return perms && hasPerm(resolveMask(perms, id), right);
  };
  /** For what nearly everybody may do: it is offered until the rights are known. */
  const may = (right: number) => isGranted(right) ?? true;
  const manages = () => isGranted(PERM.MANAGE_MESSAGES) ?? false;

  const slash = createCommands(given);

  return {
    subscribe: subscribeToAll(gateway, given),
    selfUserId,
    ref: refOf(place),
    drafts,
    get title() {
      return name();
    },
    get emptyText() {
      return `No messages yet in #${name()}.`;
    },
    history: chat.history,
    people,
    writing: {
      get canPost() {
        return may(PERM.POST);
      },
      get canAttach() {
        return may(PERM.ATTACH_FILES);
      },
      get placeholder() {
        return `Message #${nameWithinLine(name())}`;
      },
      get textCap() {
        return textCapOf(gateway);
      },
      get mentionCandidates() {
        return mentionable();
      },
      get slash() {
        return slash();
      },
      send: chat.send,
      sendTyping: chat.sendTyping,
    },
    actions: {
      get react() {
        return may(PERM.ADD_REACTIONS) ? chat.react : undefined;
      },
      edit: chat.edit,
      remove: chat.remove,
      get canModerate() {
        return manages();
      },
      get pin() {
        return manages() ? chat.pin : undefined;
      },
      get forward() {
        return given.get().onForward;
      },
    },
    unsent: chat.unsent,
    pins: chat.pins,
    media,
    get longText() {
      return gateway.longText;
    },
    privateReplies: {
      get replies() {
        return gateway.commands.privateReplies.get(id) ?? NO_REPLIES;
      },
      dismiss: (replyId) => gateway.commands.dismissPrivateReply(id, replyId),
    },
  };
}

/** Commands of the bots that listen in the channel; undefined if there are none. */
function createCommands(given: Readable<ChannelSurroundings>): () => BotCommands | undefined {
  const { community, channel, gateway } = given.get();
  const place = { communityId: community.id, channelId: channel.id };
  const entriesOf = derived((bots: readonly CommunityBot[] | undefined) =>
    slashEntriesForChannel(bots, channel.id),
  );
  const requestRecents = () => gateway.commands.requestCommandRecents(place.communityId, place.channelId);
  const dismissStatus = () => gateway.commands.dismissCommandStatus(place.channelId);
  const invoke: BotCommands['invoke'] = ({ botId, botName, command }, options) =>
    gateway.commands.invokeCommand({ ...place, botId, botName, command: command.name, options });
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
      gateway.commands.commandRecents.get(channel.id) ?? NO_RECENTS,
      gateway.commands.commandStatus.get(channel.id),
    );
}
