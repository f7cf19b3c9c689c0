/*
 * Binds one group's slice of the gateway state to the shared ThreadScreen, much as the screen for
 * a single friend does. The thread hook runs first, then useRoomPeople takes its newest message
 * and parked state to work out authors, typing names and who has seen what. The blocked ids from
 * that step serve twice: they are spread onto the thread and they feed the banner. The banner hook
 * combines them with the stored acknowledgements to decide whether to offer leaving the group.
 * Actions go back to the gateway with the group's id.
 */
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { StyleSheet } from 'react-native';
import type { ConversationTarget } from '../../../gateway/ai/records';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { AI_POSTS_HINT, AI_POSTS_LABEL, AI_POSTS_ON_LINE } from '../../../vocabulary/aiTexts';
import type { PendingSend } from '../../../vocabulary/chat/pendingRows';
import { groupLabel } from '../../../vocabulary/people/names';
import { groupCallButtonLabel } from '../../../vocabulary/people/noticeTexts';
import type { Group, ProfileTarget } from '../../../vocabulary/people/people';
import { ConnectionWaitLine } from '../../controls/connectionWait';
import { IconButton } from '../../controls/IconButton';
import { showAlert } from '../../overlays/alert';
import {
  ackBlockNotice,
  type BlockNoticeAcks,
  loadBlockNoticeAcks,
  unacknowledgedBlocked,
} from '../../people/blockedNotice';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { conversationRefFor } from '../../thread/forward/forwarding';
import { type ThreadWindowSource, useThreadWindow } from '../../thread/messageWindow';
import { ThreadScreen } from '../../thread/ThreadScreen';
import type { ThreadMenuRow, ThreadScreenProps } from '../../thread/threadTypes';
import { useThreadLifecycle } from '../../thread/useThreadLifecycle';
import { AiDraftBanner, hasAiDraftBanner } from './AiCards';
import { BlockedGroupNotice } from './BlockedGroupNotice';
import { useMuteControl } from './muteControls';
import { useThreadFeatures } from './threadFeatures';
import { useRoomPeople } from './useRoomPeople';

export interface GroupScreenProps {
  readonly group: Group;
  readonly selfUserId: string;
  readonly groups: MobileGateway;
  readonly onForward?: ThreadScreenProps['onForward'];
  readonly onBack: () => void;
  readonly onOpenProfile: (profile: ProfileTarget) => void;
  /** Starts the group's call, or joins the one that runs; absent where the app can make no calls. */
  readonly onJoinCall?: (group: Group) => void;
  /** A call runs already. */
  readonly callBusy?: boolean;
}

/**
 * The group counterparts of the fields the window hook reads. It stays outside the component so
 * that its identity doesn't change between renders.
 */
const WINDOW: ThreadWindowSource = {
  messages: (gateway) => gateway.groupMessages,
  hasMore: (gateway) => gateway.groupHasMore,
  hasMoreNewer: (gateway) => gateway.groupHasMoreNewer,
  landing: (gateway) => gateway.groupJumpTarget,
};

/**
 * One shared list, so a group with nothing pending passes the same array on each render.
 */
const NO_SENDS: readonly PendingSend[] = [];

export function GroupScreen(props: GroupScreenProps) {
  const { group, selfUserId, groups, onForward, onBack, onOpenProfile, onJoinCall, callBusy = false } = props;
  const { id, members } = group;
  const title = groupLabel(group, selfUserId);
  // canJump is kept back from the spread below, where only ThreadScreen props belong; it switches
  // the two jump actions on or off together.
  const { canJump, ...features } = useThreadFeatures(groups);
  const thread = useThreadLifecycle(id, {
    ...useThreadWindow(groups, id, WINDOW),
    setActive: groups.setActiveGroup,
    requestHistory: groups.requestGroupHistory,
    loadOlder: groups.loadOlderGroupHistory,
    markRead: groups.markGroupRead,
    sendRead: groups.sendGroupRead,
    send: groups.sendGroupMessage,
    sendTyping: groups.sendGroupTyping,
    jumpTo: canJump ? groups.jumpToGroupMessage : undefined,
    returnToPresent: canJump ? groups.returnGroupToPresent : undefined,
    clearLanding: groups.clearGroupJumpTarget,
  });
  // Must follow the thread hook, whose last message and parked state it needs. The two
  // useGatewayValue calls inside the object are hooks as well, so they can't be made conditional.
  // For an empty thread newest is undefined.
  const people = useRoomPeople(groups, {
    members,
    selfUserId,
    typing: useGatewayValue(groups, (g) => g.groupTyping.get(id)),
    reads: useGatewayValue(groups, (g) => g.groupReads.get(id)),
    newest: thread.messages.at(-1),
    parked: thread.hasMoreNewer ?? false,
    onOpenProfile,
  });
  const pendingSends = useGatewayValue(groups, (g) => g.pendingGroupSends.get(id)) ?? NO_SENDS;
  const pinned = useGatewayValue(groups, (g) => g.groupPins.get(id));
  // Counts only other people: ['me'] gives false for the user "me", ['me', 'u2'] gives true, and a
  // group without an entry gives false. It affects the button's label alone; what disables the
  // button is callBusy.
  const callRuns = useGatewayValue(
    groups,
    (g) => g.groupCalls.get(id)?.some((userId) => userId !== selfUserId) ?? false,
  );
  const mute = useMuteControl({ convoId: id, title });
  const aiPostsRows = useAiPostsRows(groups, group, selfUserId);
  const banner = useGroupBanner(props, title, people.blockedIds);

  // The message actions are wrapped, since the gateway's group methods take the group id first
  // while the thread knows only the message's own arguments. The spread tuples pass those on
  // unchanged, so an argument added to the thread's callback would reach the gateway too.
  return (
    <>
      <ThreadScreen
        {...thread}
        {...people}
        {...features}
        title={title}
        onBack={onBack}
        selfUserId={selfUserId}
        conversationRef={conversationRefFor('group', id)}
        placeholder={`Message ${title}`}
        emptyText={`No messages yet in ${title}.`}
        pendingSends={pendingSends}
        onRetryPending={(nonce) => groups.retryPendingGroupSend(id, nonce)}
        onDiscardPending={(nonce) => groups.discardPendingGroupSend(id, nonce)}
        onReact={(...reaction) => groups.reactGroupMessage(id, ...reaction)}
        onEditMessage={(...edit) => groups.editGroupMessage(id, ...edit)}
        onDeleteMessage={(messageId) => groups.deleteGroupMessage(id, messageId)}
        onPin={(...pin) => groups.pinGroupMessage(id, ...pin)}
        pins={{ records: pinned, request: () => groups.requestGroupPins(id) }}
        onForward={onForward}
        subtitle={<ConnectionWaitLine />}
        muted={mute.muted}
        menuRows={[mute.menuRow, ...aiPostsRows]}
        headerAction={
          onJoinCall && (
            <IconButton
              name="phone"
              variant="plain"
              disabled={callBusy}
              accessibilityLabel={groupCallButtonLabel(title, callRuns)}
              onPress={() => onJoinCall(group)}
            />
          )
        }
        banner={banner}
      />
      {mute.sheet}
    </>
  );
}

/** The owner decides whether members' AIs may post. */
function useAiPostsRows(
  groups: MobileGateway,
  { id, ownerId, aiPosts = false }: Group,
  selfUserId: string,
): readonly ThreadMenuRow[] {
  // Read before the early return because a hook has to run on each render, for members who don't
  // own the group as well.
  const offered = useGatewayValue(groups, (g) => g.features.aiSettings === true);
  if (!offered || ownerId !== selfUserId) return [];
  const state = aiPosts ? 'on' : 'off';
  // The texts and the action come from the same aiPosts value. While it is on, the alert says "It
  // is on now.", offers "Turn off" in the destructive style and sends false; while it is off, it
  // offers "Allow" and sends true.
  const ask = () =>
    showAlert(`${AI_POSTS_LABEL}?`, `${AI_POSTS_HINT} It is ${state} now.`, [
      { text: 'Cancel', style: 'cancel' },
      {
        text: aiPosts ? 'Turn off' : 'Allow',
        style: aiPosts ? 'destructive' : 'default',
        // Sends the opposite of the value the alert was opened with, so the press does what its
        // button says even if the setting changed in the meantime.
        onPress: () => groups.setGroupAiPosts(id, !aiPosts),
      },
    ]);
  return [{ key: 'ai-posts', icon: 'sliders', label: `${AI_POSTS_LABEL}: ${state}`, onPress: ask }];
}

/**
 * Collects up to three notices: blocked members, the line about AI posts and AI drafts. It takes
 * the screen's whole props because leaving needs both the gateway and onBack.
 */
function useGroupBanner(
  { group, selfUserId, groups, onBack }: GroupScreenProps,
  title: string,
  blockedIds: ReadonlySet<string>,
): ReactNode {
  const { id, ownerId, aiPosts } = group;
  const { blockedHere, stay } = useBlockNotice(group, blockedIds);
  // The feature check is made here, so the conditions below need only test ai and not the flag
  // again.
  const ai = useGatewayValue(groups, (g) => (g.features.aiSettings === true ? g.ai : undefined));
  const target: ConversationTarget = { kind: 'group', groupId: id };
  // The owner is left out, having the menu row that shows and changes this setting.
  const tellsOfAiPosts = ai !== undefined && aiPosts === true && ownerId !== selfUserId;
  const showsDrafts = hasAiDraftBanner(ai, target);
  // Undefined tells ThreadScreen that there is no banner. The hooks have run by this point, so
  // returning early keeps their order.
  if (blockedHere.length === 0 && !tellsOfAiPosts && !showsDrafts) return undefined;

  const leave = () =>
    showAlert(`Leave ${title}?`, "You'll stop getting its messages.", [
      { text: 'Cancel', style: 'cancel' },
      {
        text: 'Leave',
        style: 'destructive',
        // Runs only on confirmation. The request to leave goes out first, then the screen closes
        // without waiting for an answer.
        onPress() {
          groups.leaveGroup(id);
          onBack();
        },
      },
    ]);

  return (
    <>
      {blockedHere.length > 0 && <BlockedGroupNotice onLeave={leave} onStay={stay} />}
      {tellsOfAiPosts && <Text style={styles.aiPosts}>{AI_POSTS_ON_LINE}</Text>}
      {ai && showsDrafts && <AiDraftBanner ai={ai} target={target} />}
    </>
  );
}

/** The members whom the person blocked and has not yet said to stay beside. */
function useBlockNotice({ id, members }: Group, blockedIds: ReadonlySet<string>) {
  /** Null until the stored ones are read: before that everybody would look new. */
  const [acks, setAcks] = useState<BlockNoticeAcks | null>(null);
  // Loads once per mount. The result is looked up by group id later, so a change of group needs no
  // second load.
  useEffect(() => {
    // Set by the cleanup, so a load that finishes after unmounting no longer sets state.
    let left = false;
    void loadBlockNoticeAcks().then((loaded) => {
      if (!left) setAcks(loaded);
    });
    return () => {
      left = true;
    };
  }, []);
  // Until acks is loaded the list is empty, so the notice stays hidden instead of flashing up for
  // members already acknowledged. A group without stored acknowledgements passes undefined from
  // acks.get(id).
  const blockedHere = useMemo(() => {
    const memberIds = members.map(({ userId }) => userId);
    return acks ? unacknowledgedBlocked(memberIds, blockedIds, acks.get(id)) : [];
  }, [members, blockedIds, acks, id]);
  // Acknowledges just the members shown at that moment. Putting the returned acknowledgements into
  // state makes blockedHere be worked out again without another load.
  return { blockedHere, stay: () => setAcks(ackBlockNotice(id, blockedHere)) };
}

const styles = StyleSheet.create({
  aiPosts: {
    paddingVertical: space.sm,
    paddingHorizontal: space.lg,
    color: colors.textDim,
    fontSize: typeScale.meta,
  },
});
