// One conversation as the account keeps it. Direct messages, groups and channels offer the very same; what differs in
// their frames stays in the family of each.
import type { ChatMessage, Mention } from '../../vocabulary/chat/messages';
import type { PendingSend } from '../../vocabulary/chat/pendingRows';
import type { ChatPlace } from '../../vocabulary/chat/places';
import { given } from '../../vocabulary/given';
import type { Threads } from './threads';

/** The messages that are loaded, and the way to the others. */
export interface ChatHistory {
  /** Oldest first. */
  readonly messages: readonly ChatMessage[];
  /** True once a page of history has come. An empty conversation has no messages even then. */
  readonly isLoaded: boolean;
  /** There are older messages than those loaded, or may be, as no page has come yet. */
  readonly hasMore: boolean;
  /** There are newer messages than those loaded: the thread shows the past. */
  readonly hasMoreNewer: boolean;
  /** The message of the search hit that opened the conversation. */
  readonly landOnId?: string | undefined;
  clearLanding(): void;
  request(): void;
  loadOlder(): void;
  readonly jumpTo?: ((messageId: string) => void) | undefined;
  /** The message that was jumped to last, if the server no longer has it. */
  readonly notFoundId?: string | undefined;
  /** Gives up the last jump: if its page still comes, the thread stays where it is. */
  readonly cancelJump?: () => void;
  readonly returnToPresent?: (() => void) | undefined;
  /**
   * Called when the person opens or leaves the conversation. `isReadingUp` tells whether they have scrolled up: then
   * they keep the messages before them, even if more was missed than one page holds.
   */
  setActive(isActive: boolean, isReadingUp?: () => boolean): void;
  /**
   * Called with the id of the newest message while the person sees it, else with null. Opening the conversation alone
   * doesn't mark it as read.
   */
  see(newestId: string | null): void;
}

/** The person's own messages that the server has not stored yet. */
export interface UnsentTexts {
  readonly sends: readonly PendingSend[];
  retry(nonce: string): void;
  discard(nonce: string): void;
}

export interface PinnedMessages {
  /** Newest pin first; absent until they are loaded. */
  readonly records?: readonly ChatMessage[] | undefined;
  request(): void;
}

/** Each member gives the current value, and the very same object until that changes. */
export interface Chat {
  readonly history: ChatHistory;
  readonly unsent: UnsentTexts;
  readonly pins: PinnedMessages;
  /** For the list of conversations: undefined while only the server's list knows it, null if no text may be shown. */
  readonly newest: ChatMessage | null | undefined;
  readonly unread: number;
  readonly mentionUnread: number;
  /** Who has typed here lately, and whether they still do. */
  readonly typing: ReadonlyMap<string, boolean> | undefined;
  /** The time up to which each of the others has read. */
  readonly reads: ReadonlyMap<string, number> | undefined;
  /** When the friend read up to their mark in `reads`; known only in direct messages. */
  readonly readAt: number | undefined;

  readonly send: (text: string, extras?: Readonly<Record<string, unknown>>) => void;
  readonly sendTyping: (isTyping: boolean) => void;
  /** `base`: when the edited version was written. Without it, the edit replaces whatever it finds. */
  readonly edit: (messageId: string, text: string, mentions: readonly Mention[], base?: number) => void;
  readonly remove: (messageId: string) => void;
  readonly react: (messageId: string, emoji: string, add: boolean) => void;
  readonly pin: (messageId: string, pinned: boolean) => void;
  /** Has the conversation show this message when it opens. */
  readonly landOn: (messageId: string) => void;
  /** Marks everything up to this time as read, here and on the server. */
  readonly markRead: (upToTs: number) => void;
}

const NO_SENDS: readonly PendingSend[] = [];

export function createChat(threads: Threads, place: ChatPlace): Chat {
  const { id } = place;
  const communityId = place.kind === 'channel' ? place.communityId : undefined;
  const { windows, counts, pending } = threads;
  const { prefix, removal, addressOf } = threads.family;
  const { names, to = names, beside = names } = addressOf(id, communityId);

  /** A request about the whole conversation. */
  const ask = <Deed extends string>(deed: Deed) => ({ type: `${prefix}-${deed}` as const, ...names });
  /** A frame about one of its messages. */
  const about = <Deed extends string, Fields extends object>(
    deed: Deed,
    messageId: string,
    fields: Fields,
  ) => ({ type: `${prefix}-${deed}` as const, ...beside, messageId, ...given(fields) });
  const jumpTo = (messageId: string) => windows.jump(id, names, messageId);
  const returnToPresent = () => windows.returnToPresent(id, names);

  return {
    history: {
      get messages() {
        return windows.at(id).all;
      },
      get isLoaded() {
        // The messages don't tell: a live one may be there before any page is.
        return windows.at(id).hasMore !== undefined;
      },
      get hasMore() {
        return windows.at(id).hasMore ?? true;
      },
      get hasMoreNewer() {
        return windows.at(id).isParked;
      },
      get landOnId() {
        return threads.landings.get(id);
      },
      get jumpTo() {
        return windows.canJump ? jumpTo : undefined;
      },
      get notFoundId() {
        return windows.at(id).notFoundId;
      },
      get returnToPresent() {
        return windows.canJump ? returnToPresent : undefined;
      },
      clearLanding: () => threads.landings.delete(id),
      request: () => windows.request(id, names),
      loadOlder: () => windows.loadOlder(id, names),
      cancelJump: () => windows.cancelJump(id),
      setActive: (isActive, isReadingUp) =>
        isActive ? threads.enter(id, names, isReadingUp) : threads.leave(id),
      see: (newestId) => threads.see(id, newestId),
    },
    unsent: {
      get sends() {
        return pending.rows.get(id) ?? NO_SENDS;
      },
      retry: (nonce) => threads.retry(id, nonce),
      discard: (nonce) => void pending.takeFailed(id, nonce),
    },
    pins: {
      get records() {
        return threads.pins.get(id);
      },
      request: () => void threads.send(ask('pins-req')),
    },
    get newest() {
      return threads.newest.known.get(id);
    },
    get unread() {
      return counts.unread.get(id) ?? 0;
    },
    get mentionUnread() {
      return counts.mentions.get(id) ?? 0;
    },
    get typing() {
      return threads.typing.look(id);
    },
    get reads() {
      return threads.reads.look(id);
    },
    get readAt() {
      return threads.readTimes.get(id);
    },

    send: (text, extras) => threads.sendMessage(id, text, extras, communityId),
    sendTyping: (isTyping) => void threads.send({ type: `${prefix}-typing`, ...to, isTyping }),
    edit: (messageId, newBody, mentions, baseEditedAt) =>
      void threads.send(about('edit', messageId, { newBody, mentions, baseEditedAt })),
    remove: (messageId) => threads.removeMessage(id, { type: removal, ...beside, messageId }),
    react: (messageId, emoji, add) => void threads.send(about('react', messageId, { emoji, add })),
    pin: (messageId, pinned) => void threads.send(about('pin', messageId, { pinned })),
    landOn: (messageId) => threads.landings.set(id, messageId),
    markRead(upToTs) {
      counts.markRead(id);
      counts.sendRead(id, names, upToTs);
    },
  };
}
