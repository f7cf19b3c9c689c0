import { type ReactNode, useCallback, useMemo } from 'react';
import type { ConversationTarget } from '../../gateway/ai/records';
import type { CommandRecent } from '../../gateway/chats/commandSync';
import type { MobileGateway } from '../../phone/mobileGateway';
import { useGatewayValue } from '../../phone/useGatewayValue';
import type { PendingSend } from '../../vocabulary/chat/pendingRows';
import type { Channel, Community, CommunityMember } from '../../vocabulary/community/communities';
import {
  botActsInChannel,
  hasPerm,
  type MyPerms,
  PERM,
  resolveMask,
} from '../../vocabulary/community/permissions';
import type { ProfileTarget } from '../../vocabulary/people/people';
import { ConnectionWaitLine, useConnectionWait } from '../controls/connectionWait';
import { Icon } from '../Icon';
import { AiDraftBanner, hasAiDraftBanner } from '../messages/talks/AiCards';
import { useMuteControl } from '../messages/talks/muteControls';
import { useThreadFeatures } from '../messages/talks/threadFeatures';
import { useRoomPeople } from '../messages/talks/useRoomPeople';
import { colors, iconSize } from '../theme';
import { slashEntriesForChannel } from '../thread/composer/slashCommands';
import { conversationRefFor } from '../thread/forward/forwarding';
import { type ThreadWindowSource, useThreadWindow } from '../thread/messageWindow';
import { ThreadScreen } from '../thread/ThreadScreen';
import type { ThreadScreenProps, ThreadSlashProps } from '../thread/threadTypes';
import { type ThreadLifecycle, useThreadLifecycle } from '../thread/useThreadLifecycle';
import { RetentionNote } from './RetentionNote';
import { useRosterRequest } from './useRosterRequest';

export interface ChannelScreenProps {
  readonly community: Community;
  readonly channel: Channel;
  readonly selfUserId: string;
  readonly sync: MobileGateway;
  readonly onForward?: ThreadScreenProps['onForward'];
  readonly onBack: () => void;
  readonly onOpenProfile: (profile: ProfileTarget) => void;
}

const WINDOW: ThreadWindowSource = {
  messages: (gateway) => gateway.channelMessages,
  hasMore: (gateway) => gateway.channelHasMore,
  hasMoreNewer: (gateway) => gateway.channelHasMoreNewer,
  landing: (gateway) => gateway.channelJumpTarget,
};

const NO_SENDS: readonly PendingSend[] = [];
const NO_RECENTS: readonly CommandRecent[] = [];
const NO_MEMBERS: readonly CommunityMember[] = [];

/** One text channel of a community. */
export function ChannelScreen(props: ChannelScreenProps) {
  const { community, channel, selfUserId, sync, onForward, onBack, onOpenProfile } = props;
  const communityId = community.id;
  const { id, name } = channel;
  const { canJump, ...features } = useThreadFeatures(sync);
  const thread = useChannelThread(sync, communityId, id, canJump);

  const roster = useGatewayValue(sync, (g) => g.communityRosters.get(communityId));
  useRosterRequest(communityId, roster !== undefined, sync.requestRoster);
  const { bots } = community;
  const people = useRoomPeople(sync, {
    members: useMemo(() => (roster ? [...roster.values()] : NO_MEMBERS), [roster]),
    bots,
    hearingBots: useMemo(() => bots?.filter((bot) => botActsInChannel(bot, channel)), [bots, channel]),
    selfUserId,
    typing: useGatewayValue(sync, (g) => g.channelTyping.get(id)),
    reads: useGatewayValue(sync, (g) => g.channelReads.get(id)),
    newest: thread.messages.at(-1),
    parked: thread.hasMoreNewer ?? false,
    onOpenProfile,
  });
  const rights = channelRights(
    useGatewayValue(sync, (g) => g.communityPerms.get(communityId)),
    id,
  );
  const pendingSends = useGatewayValue(sync, (g) => g.pendingChannelSends.get(id)) ?? NO_SENDS;
  const pinned = useGatewayValue(sync, (g) => g.channelPins.get(id));
  const privateReplies = useGatewayValue(sync, (g) => g.commands.privateReplies.get(id));
  const slash = useSlash(sync, community, id);
  const mute = useMuteControl({ convoId: id, title: `#${name}` });
  const waiting = useConnectionWait();

  return (
    <>
      <ThreadScreen
        {...thread}
        {...people}
        {...features}
        {...rights}
        title={name}
        onBack={onBack}
        selfUserId={selfUserId}
        conversationRef={conversationRefFor('channel', id)}
        placeholder={`Message #${name}`}
        emptyText={`No messages yet in #${name}.`}
        pendingSends={pendingSends}
        onRetryPending={(nonce) => sync.retryPendingChannelSend(id, nonce)}
        onDiscardPending={(nonce) => sync.discardPendingChannelSend(id, nonce)}
        privateReplies={privateReplies}
        onDismissPrivate={(replyId) => sync.commands.dismissPrivateReply(id, replyId)}
        onReact={(...reaction) => sync.reactChannelMessage(communityId, id, ...reaction)}
        onEditMessage={(...edit) => sync.editChannelMessage(communityId, id, ...edit)}
        onDeleteMessage={(messageId) => sync.deleteChannelMessage(communityId, id, messageId)}
        onPin={(...pin) => sync.pinChannelMessage(communityId, id, ...pin)}
        pins={{ records: pinned, request: () => sync.requestChannelPins(communityId, id) }}
        onForward={onForward}
        slash={slash}
        leading={
          <Icon name={channel.private ? 'lock' : 'hash'} size={iconSize.md} color={colors.textFaint} />
        }
        subtitle={
          waiting ? <ConnectionWaitLine /> : <RetentionNote days={community.channelRetentionDays ?? null} />
        }
        muted={mute.muted}
        menuRows={[mute.menuRow]}
        banner={useDraftBanner(sync, communityId, id)}
      />
      {mute.sheet}
    </>
  );
}

/** The operation with the community filled in; the same function while both stay the same. */
const useWithin = <Rest extends readonly unknown[]>(
  communityId: string,
  operation: (communityId: string, ...rest: Rest) => void,
): ((...rest: Rest) => void) =>
  useCallback((...rest: Rest) => operation(communityId, ...rest), [communityId, operation]);

function useChannelThread(
  sync: MobileGateway,
  communityId: string,
  channelId: string,
  canJump: boolean,
): ThreadLifecycle {
  const { setActiveChannel } = sync;
  const setActive = useCallback(
    (id: string | null) => setActiveChannel(id === null ? null : { communityId, channelId: id }),
    [setActiveChannel, communityId],
  );
  const jumpTo = useWithin(communityId, sync.jumpToChannelMessage);
  const returnToPresent = useWithin(communityId, sync.returnChannelToPresent);
  return useThreadLifecycle(channelId, {
    ...useThreadWindow(sync, channelId, WINDOW),
    setActive,
    requestHistory: useWithin(communityId, sync.requestChannelHistory),
    loadOlder: useWithin(communityId, sync.loadOlderChannelHistory),
    markRead: sync.markChannelRead,
    sendRead: useWithin(communityId, sync.sendChannelRead),
    send: useWithin(communityId, sync.sendChannelMessage),
    sendTyping: useWithin(communityId, sync.sendChannelTyping),
    jumpTo: canJump ? jumpTo : undefined,
    returnToPresent: canJump ? returnToPresent : undefined,
    clearLanding: sync.clearChannelJumpTarget,
  });
}

/** While the rights are not known, what nearly everybody may do is offered and what few may is not. */
function channelRights(perms: MyPerms | undefined, channelId: string) {
  const mask = resolveMask(perms, channelId);
  const unlessKnown = (bit: number) => !perms || hasPerm(mask, bit);
  const manages = hasPerm(mask, PERM.MANAGE_MESSAGES);
  return {
    canPost: unlessKnown(PERM.POST),
    canReact: unlessKnown(PERM.ADD_REACTIONS),
    canAttach: unlessKnown(PERM.ATTACH_FILES),
    canPin: manages,
    canModerate: manages,
  };
}

/** The commands of the bots that listen here; absent where there are none. */
function useSlash(
  sync: MobileGateway,
  community: Community,
  channelId: string,
): ThreadSlashProps | undefined {
  const { id: communityId, bots } = community;
  const entries = useMemo(() => slashEntriesForChannel(bots, channelId), [bots, channelId]);
  const recents = useGatewayValue(sync, (g) => g.commands.commandRecents.get(channelId)) ?? NO_RECENTS;
  const status = useGatewayValue(sync, (g) => g.commands.commandStatus.get(channelId));
  const onOpen = useCallback(
    () => sync.commands.requestCommandRecents(communityId, channelId),
    [sync, communityId, channelId],
  );
  const onInvoke = useCallback<ThreadSlashProps['onInvoke']>(
    ({ botId, botName, command }, options) =>
      void sync.commands.invokeCommand({
        communityId,
        channelId,
        botId,
        botName,
        command: command.name,
        options,
      }),
    [sync, communityId, channelId],
  );
  return useMemo(() => {
    if (entries.length === 0) return undefined;
    const onDismissStatus = () => sync.commands.dismissCommandStatus(channelId);
    return { entries, recents, status, onOpen, onInvoke, onDismissStatus };
  }, [sync, channelId, entries, recents, status, onOpen, onInvoke]);
}

function useDraftBanner(sync: MobileGateway, communityId: string, channelId: string): ReactNode {
  const ai = useGatewayValue(sync, (g) => (g.features.aiSettings === true ? g.ai : undefined));
  const target: ConversationTarget = { kind: 'channel', communityId, channelId };
  return ai && hasAiDraftBanner(ai, target) ? <AiDraftBanner ai={ai} target={target} /> : undefined;
}
