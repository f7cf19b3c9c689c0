import type { SecretThread } from '../../../secretchat/messages/messageState';
import { derived } from '../../../state/live';
import type { Readable } from '../../../state/store';
import type { ConversationHistory } from '../../thread/conversation';
import type { SecretSurroundings } from './secretConversation';
import { type SecretRowMemo, secretThreadRows } from './secretRows';

const NO_ROWS: SecretThread['messages'] = [];

/** The messages of a secret thread, and how far they were read. */
export function secretHistory(given: Readable<SecretSurroundings>): ConversationHistory {
  const { selfUserId, friend, messages, identity } = given.get();
  const { userId } = friend;
  const { controller } = messages;
  const thread = () => controller.get().byPeer.get(userId);

  let known: { readonly peerName: string; readonly memo: SecretRowMemo } | null = null;
  const shown = derived((rows: SecretThread['messages'], hasMore: boolean, peerName: string) => {
    const before = known?.peerName === peerName ? known.memo : undefined;
    const made = secretThreadRows(rows, { selfId: selfUserId, peerName, hasMore }, before);
    known = { peerName, memo: made.memo };
    return made.rows;
  });

  let seenId: string | null = null;
  let leave = () => {};

  /**
   * Runs after every change, since a message that was seen may be decrypted only later. Only then does it count as read
   * for the friend.
   */
  function markRead(): void {
    const newest = thread()?.messages.at(-1);
    if (newest && newest.id === seenId) controller.threads.markRead(userId, newest.ts);
  }

  return {
    get messages() {
      const { messages: rows = NO_ROWS, hasMore = false } = thread() ?? {};
      return shown(rows, hasMore, given.get().friend.displayName);
    },
    get isLoaded() {
      const open = thread();
      if (open && (!open.loading || open.messages.length > 0)) return true;
      // A phone that is not approved gets no messages, so there is nothing to wait for.
      return identity.controller.get().vault !== null && controller.sendBlock(userId) === 'not-certified';
    },
    get hasMore() {
      return thread()?.hasMore ?? false;
    },
    hasMoreNewer: false,
    clearLanding() {},
    request: () => controller.threads.open(userId),
    loadOlder: () => controller.threads.loadOlder(userId),
    setActive(isActive) {
      leave();
      leave = isActive ? controller.subscribe(markRead) : () => {};
      if (isActive) return;
      seenId = null;
      controller.threads.close(userId);
    },
    see(newestId) {
      seenId = newestId;
      markRead();
    },
  };
}
