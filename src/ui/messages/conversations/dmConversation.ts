import { aiPermissionVersion } from '../../../gateway/ai/views';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { systemClock } from '../../../platform/clock';
import { derived } from '../../../state/live';
import type { Readable } from '../../../state/store';
import type { DraftStore } from '../../../state/stores/drafts';
import { subscribeToAll } from '../../../state/subscribeToAll';
import type { CallEvent } from '../../../vocabulary/callRows';
import { refOf } from '../../../vocabulary/chat/places';
import { dmReceiptLabel, dmSeenMarkerId } from '../../../vocabulary/chat/receipts';
import type { Friend } from '../../../vocabulary/people/people';
import { nameWithinLine } from '../../../vocabulary/wordOrder';
import type {
  Conversation,
  ConversationMedia,
  FileTransfers,
  MessageOperations,
} from '../../thread/conversation';
import { hasFailed, hasUnsentAfter } from '../../thread/list/unsentRows';
import type { AuthorOf } from '../../thread/threadAuthors';
import { textCapOf } from './textCap';

/** What the conversation's screen gets as props, which may change while it is open. */
export interface DmSurroundings {
  readonly friend: Friend;
  readonly selfUserId: string;
  readonly gateway: MobileGateway;
  /** Absent if this device can't send files. */
  readonly files?: FileTransfers;
  readonly media?: ConversationMedia;
  readonly drafts?: DraftStore;
  readonly onForward?: MessageOperations['forward'];
  /** Absent if the app can't make calls. */
  readonly onCall?: (friend: Friend) => void;
  /** This device is in a call or ringing somebody. */
  readonly callBusy?: boolean;
}

const NO_CALLS: readonly CallEvent[] = [];
const NOBODY: readonly string[] = [];
const NO_IDS: ReadonlySet<string> = new Set();

/** The direct conversation with a friend, which the thread's screen shows. */
export function dmConversation(given: Readable<DmSurroundings>): Conversation {
  const { selfUserId, gateway, friend, media, drafts } = given.get();
  const { userId } = friend;
  const name = () => given.get().friend.displayName;

  const chat = gateway.chat({ kind: 'dm', id: userId });
  const { history, unsent } = chat;
  const readUpTo = () => chat.reads?.get(userId) ?? 0;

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
  const askCallBack = () => gateway.calls.requestCallback(userId);
  const allowedAi = () =>
    gateway.features.aiDms === true
      ? gateway.ai.aiPermissions?.find((one) => one.fromUserId === userId && one.state === 'allowed')
      : undefined;
  const stopAi = (id: string) => {
    const allowed = allowedAi();
    if (allowed) gateway.ai.setAiPermission(id, false, 'allowed', aiPermissionVersion(allowed));
  };

  return {
    subscribe: subscribeToAll(gateway, given),
    selfUserId,
    ref: refOf({ kind: 'dm', id: userId }),
    drafts,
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
        return chat.typing?.get(userId) ? names(name()) : NOBODY;
      },
      get receipt() {
        return dmReceiptLabel(
          {
            last: history.messages.at(-1),
            myId: selfUserId,
            readUpTo: readUpTo(),
            readAt: chat.readAt,
            parked: history.hasMoreNewer,
            unsentAfter: hasUnsentAfter(unsent.sends),
          },
          systemClock.now(),
        );
      },
      get seenBy() {
        return readers(...face());
      },
      get seenByAt() {
        const { messages, hasMoreNewer } = history;
        return dmSeenMarkerId(
          messages,
          selfUserId,
          readUpTo(),
          hasMoreNewer,
          undefined,
          !hasFailed(unsent.sends),
        );
      },
    },
    writing: {
      canPost: true,
      canAttach: true,
      get placeholder() {
        return `Message ${nameWithinLine(name())}`;
      },
      get textCap() {
        return textCapOf(gateway);
      },
      get mentionCandidates() {
        return candidates(...face());
      },
      send: chat.send,
      sendTyping: chat.sendTyping,
    },
    actions: {
      react: chat.react,
      edit: chat.edit,
      remove: chat.remove,
      pin: chat.pin,
      get forward() {
        return given.get().onForward;
      },
      get stopAi() {
        return allowedAi() && stopAi;
      },
    },
    unsent,
    pins: chat.pins,
    media,
    get longText() {
      return gateway.longText;
    },
    calls: {
      get events() {
        return gateway.calls.callEvents.get(userId) ?? NO_CALLS;
      },
      get callBack() {
        return given.get().onCall && callBack;
      },
      get isBusy() {
        return given.get().callBusy ?? false;
      },
      get askCallBack() {
        return given.get().onCall && gateway.features.callbackRequests === true ? askCallBack : undefined;
      },
    },
    get files() {
      return given.get().files;
    },
  };
}
