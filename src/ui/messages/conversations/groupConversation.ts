import type { MobileGateway } from '../../../phone/mobileGateway';
import type { Readable } from '../../../state/store';
import { subscribeToAll } from '../../../state/subscribeToAll';
import type { PendingSend } from '../../../vocabulary/chat/pendingRows';
import { groupLabel } from '../../../vocabulary/people/names';
import type { Group, ProfileTarget } from '../../../vocabulary/people/people';
import type { Conversation, ConversationMedia, MessageOperations } from '../../thread/conversation';
import { conversationRefFor } from '../../thread/forward/forwarding';
import { keptHistory, type LoadedHistories, textCapOf } from './keptConversation';
import { roomPeople } from './roomPeople';

/** What the conversation's screen was given. */
export interface GroupSurroundings {
  readonly group: Group;
  readonly selfUserId: string;
  readonly groups: MobileGateway;
  readonly media?: ConversationMedia;
  readonly onForward?: MessageOperations['forward'];
  readonly onOpenProfile: (profile: ProfileTarget) => void;
}

const HISTORIES: LoadedHistories = {
  messages: (gateway) => gateway.groupMessages,
  hasMore: (gateway) => gateway.groupHasMore,
  hasMoreNewer: (gateway) => gateway.groupHasMoreNewer,
  landing: (gateway) => gateway.groupJumpTarget,
};

const NO_SENDS: readonly PendingSend[] = [];

export function groupConversation(given: Readable<GroupSurroundings>): Conversation {
  const { selfUserId, groups, group, media } = given.get();
  const { id } = group;
  const title = () => groupLabel(given.get().group, selfUserId);

  const history = keptHistory(groups, id, HISTORIES, {
    clearLanding: () => groups.clearGroupJumpTarget(id),
    request: () => groups.requestGroupHistory(id),
    loadOlder: () => groups.loadOlderGroupHistory(id),
    jumpTo: (messageId) => groups.jumpToGroupMessage(id, messageId),
    cancelJump: () => groups.cancelGroupJump(id),
    returnToPresent: () => groups.returnGroupToPresent(id),
    setActive: (isActive) => groups.setActiveGroup(isActive ? id : null),
    see: (newestId) => groups.seeGroupMessage(id, newestId),
  });
  const { people, mentionable } = roomPeople({
    selfUserId,
    history,
    gateway: groups,
    members: () => given.get().group.members,
    typing: () => groups.groupTyping.get(id),
    reads: () => groups.groupReads.get(id),
    openProfile: (profile) => given.get().onOpenProfile(profile),
  });

  return {
    subscribe: subscribeToAll(groups, given),
    selfUserId,
    ref: conversationRefFor('group', id),
    get title() {
      return title();
    },
    get emptyText() {
      return `No messages yet in ${title()}.`;
    },
    history,
    people,
    writing: {
      canPost: true,
      canAttach: true,
      get placeholder() {
        return `Message ${title()}`;
      },
      get textCap() {
        return textCapOf(groups);
      },
      get mentionCandidates() {
        return mentionable();
      },
      send: (text, extras) => groups.sendGroupMessage(id, text, extras),
      sendTyping: (isTyping) => groups.sendGroupTyping(id, isTyping),
    },
    actions: {
      react: (...reaction) => groups.reactGroupMessage(id, ...reaction),
      edit: (...edit) => groups.editGroupMessage(id, ...edit),
      remove: (messageId) => groups.deleteGroupMessage(id, messageId),
      pin: (...pin) => groups.pinGroupMessage(id, ...pin),
      get forward() {
        return given.get().onForward;
      },
    },
    unsent: {
      get sends() {
        return groups.pendingGroupSends.get(id) ?? NO_SENDS;
      },
      retry: (nonce) => groups.retryPendingGroupSend(id, nonce),
      discard: (nonce) => groups.discardPendingGroupSend(id, nonce),
    },
    pins: {
      get records() {
        return groups.groupPins.get(id);
      },
      request: () => groups.requestGroupPins(id),
    },
    media,
    get longText() {
      return groups.longText;
    },
  };
}
