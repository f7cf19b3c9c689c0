import { aiPermissionVersion } from '../../../gateway/ai/views';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { systemClock } from '../../../platform/clock';
import { derived } from '../../../state/live';
import type { Readable } from '../../../state/store';
import { subscribeToAll } from '../../../state/subscribeToAll';
import type { CallEvent } from '../../../vocabulary/callRows';
import type { PendingSend } from '../../../vocabulary/chat/pendingRows';
import { dmReceiptLabel, dmSeenMarkerId } from '../../../vocabulary/chat/receipts';
import type { Friend } from '../../../vocabulary/people/people';
import type {
  Conversation,
  ConversationMedia,
  FileTransfers,
  MessageOperations,
} from '../../thread/conversation';
import { conversationRefFor } from '../../thread/forward/forwarding';
import { hasFailed, hasUnsentAfter } from '../../thread/list/unsentRows';
import type { AuthorOf } from '../../thread/threadAuthors';
import { keptHistory, type LoadedHistories, textCapOf } from './keptConversation';

/** What the conversation's screen was given. */
export interface DmSurroundings {
  readonly friend: Friend;
  readonly selfUserId: string;
  readonly dm: MobileGateway;
  /** Absent when this device can't send files. */
  readonly files?: FileTransfers;
  readonly media?: ConversationMedia;
  readonly onForward?: MessageOperations['forward'];
  /** Absent where the app can make no calls. */
  readonly onCall?: (friend: Friend) => void;
  /** A call rings out or runs. */
  readonly callBusy?: boolean;
}

const HISTORIES: LoadedHistories = {
  messages: (gateway) => gateway.dms,
  hasMore: (gateway) => gateway.hasMoreHistory,
  hasMoreNewer: (gateway) => gateway.hasMoreNewerHistory,
  landing: (gateway) => gateway.jumpTarget,
};

const NO_CALLS: readonly CallEvent[] = [];
const NO_SENDS: readonly PendingSend[] = [];
const NOBODY: readonly string[] = [];
const NO_IDS: ReadonlySet<string> = new Set();

/** The conversation with one friend. */
export function dmConversation(given: Readable<DmSurroundings>): Conversation {
  const { selfUserId, dm, friend, media } = given.get();
  const { userId } = friend;
  const name = () => given.get().friend.displayName;

  const history = keptHistory(dm, userId, HISTORIES, {
    clearLanding: () => dm.clearJumpTarget(userId),
    request: () => dm.requestHistory(userId),
    loadOlder: () => dm.loadOlderHistory(userId),
    jumpTo: (messageId) => dm.jumpToMessage(userId, messageId),
    cancelJump: () => dm.cancelJump(userId),
    returnToPresent: () => dm.returnToPresent(userId),
    setActive: (isActive) => dm.setActiveConversation(isActive ? userId : null),
    see: (newestId) => dm.seeDm(userId, newestId),
  });
  const sends = () => dm.pendingDms.get(userId) ?? NO_SENDS;
  const readUpTo = () => dm.receipts.get(userId) ?? 0;

  const authors = derived(
    (friendName: string): AuthorOf =>
      (id) => ({
        name: id === selfUserId ? 'You' : friendName,
        isBot: false,
      }),
  );
  const names = derived((friendName: string) => [friendName]);
  const candidates = derived((friendName: string, avatarAccent?: string, avatarUrl?: string) => [
    { userId, name: friendName, avatarAccent, avatarUrl },
  ]);
  const readers = derived((displayName: string, avatarAccent?: string, avatarUrl?: string) => [
    { userId, displayName, avatarAccent, avatarUrl },
  ]);
  const face = (): [string, string?, string?] => {
    const { displayName, avatarAccent, avatarUrl } = given.get().friend;
    return [displayName, avatarAccent, avatarUrl];
  };

  const callBack = () => given.get().onCall?.(given.get().friend);
  const askCallBack = () => dm.requestCallback(userId);
  const allowedAi = () =>
    dm.features.aiDms === true
      ? dm.ai.aiPermissions?.find((one) => one.fromUserId === userId && one.state === 'allowed')
      : undefined;
  const stopAi = (id: string) => {
    const allowed = allowedAi();
    if (allowed) dm.ai.setAiPermission(id, false, 'allowed', aiPermissionVersion(allowed));
  };

  return {
    subscribe: subscribeToAll(dm, given),
    selfUserId,
    ref: conversationRefFor('dm', userId),
    get title() {
      return name();
    },
    get emptyText() {
      return `No messages yet — say hi to ${name()}.`;
    },
    history,
    people: {
      get resolveAuthor() {
        return authors(name());
      },
      blockedIds: NO_IDS,
      get typingNames() {
        return dm.typing.get(userId) ? names(name()) : NOBODY;
      },
      get receipt() {
        return dmReceiptLabel(
          {
            last: history.messages.at(-1),
            myId: selfUserId,
            readUpTo: readUpTo(),
            readAt: dm.receiptTimes.get(userId),
            parked: history.hasMoreNewer,
            unsentAfter: hasUnsentAfter(sends()),
          },
          systemClock.now(),
        );
      },
      get seenBy() {
        return readers(...face());
      },
      get seenByAt() {
        const { messages, hasMoreNewer } = history;
        return dmSeenMarkerId(messages, selfUserId, readUpTo(), hasMoreNewer, undefined, !hasFailed(sends()));
      },
    },
    writing: {
      canPost: true,
      canAttach: true,
      get placeholder() {
        return `Message ${name()}`;
      },
      get textCap() {
        return textCapOf(dm);
      },
      get mentionCandidates() {
        return candidates(...face());
      },
      send: (text, extras) => dm.sendDm(userId, text, extras),
      sendTyping: (isTyping) => dm.sendDmTyping(userId, isTyping),
    },
    actions: {
      react: (...reaction) => dm.reactDm(...reaction),
      edit: (...edit) => dm.editDm(...edit),
      remove: (messageId) => dm.deleteDm(messageId),
      pin: (...pin) => dm.pinDm(...pin),
      get forward() {
        return given.get().onForward;
      },
      get stopAi() {
        return allowedAi() && stopAi;
      },
    },
    unsent: {
      get sends() {
        return sends();
      },
      retry: (nonce) => dm.retryPendingDm(userId, nonce),
      discard: (nonce) => dm.discardPendingDm(userId, nonce),
    },
    pins: {
      get records() {
        return dm.pins.get(userId);
      },
      request: () => dm.requestDmPins(userId),
    },
    media,
    get longText() {
      return dm.longText;
    },
    calls: {
      get events() {
        return dm.callEvents.get(userId) ?? NO_CALLS;
      },
      get callBack() {
        return given.get().onCall && callBack;
      },
      get isBusy() {
        return given.get().callBusy ?? false;
      },
      get askCallBack() {
        return given.get().onCall && dm.features.callbackRequests === true ? askCallBack : undefined;
      },
    },
    get files() {
      return given.get().files;
    },
  };
}
