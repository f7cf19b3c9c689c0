import { systemClock } from '../../../platform/clock';
import type { SecretDmRow, SecretPendingSend } from '../../../secretchat/messages/messageState';
import type { SecretSendBlock } from '../../../secretchat/messages/sealing';
import type { SendOptions } from '../../../secretchat/messages/sending';
import { certifiedView } from '../../../secretchat/sync/syncState';
import { secretThreadText } from '../../../secretchat/texts/thread';
import { derived } from '../../../state/live';
import { createStore, type Readable } from '../../../state/store';
import type { DraftStore } from '../../../state/stores/drafts';
import { subscribeToAll } from '../../../state/subscribeToAll';
import { dmReceiptLabel, dmSeenMarkerId } from '../../../vocabulary/chat/receipts';
import { MAX_TEXT_LEN } from '../../../vocabulary/limits';
import { withKey, withoutKey } from '../../../vocabulary/maps';
import type { Friend } from '../../../vocabulary/people/people';
import { CANCEL, showAlert } from '../../overlays/alert';
import type { Conversation, ThreadMessage } from '../../thread/conversation';
import { hasFailed, hasUnsentAfter } from '../../thread/list/unsentRows';
import type { AuthorOf } from '../../thread/threadAuthors';
import type { SecretIdentity, SecretMessages } from '../types';
import { secretHistory } from './secretHistory';
import {
  isLocalFailureNonce,
  type LocalSendFailure,
  localFailureNonce,
  refusalLabel,
  secretPendingRows,
} from './secretPending';
import { isControlRow, secretAuthorOf } from './secretRows';

const TEXT = secretThreadText;
const NOBODY: readonly string[] = [];
const NO_IDS: ReadonlySet<string> = new Set();
const NO_REJECTIONS: ReadonlyMap<string, string> = new Map();

/** A message that leaves its secret chat as plain text. */
interface ForwardedOut {
  readonly messageId: string;
  readonly body: string;
  readonly authorName: string;
  /**
   * Why the message may not be forwarded any more; null while it may. Asked again on sending, since either person can
   * withdraw their consent at any time.
   */
  readonly refusal: () => string | null;
}

/** Those props of the secret chat's screen that its conversation needs. */
export interface SecretSurroundings {
  readonly friend: Friend;
  readonly selfUserId: string;
  readonly identity: SecretIdentity;
  readonly messages: SecretMessages;
  readonly drafts?: DraftStore;
  readonly onForwardOut: (message: ForwardedOut) => void;
}

/**
 * Whether a notice replaces the composer. It doesn't if only this device's claim is missing: messages wait for that and
 * are then sent by themselves.
 */
export const blocksComposer = (block: SecretSendBlock | null): boolean =>
  block !== null && block !== 'not-claimed';

/** The secret chat with one friend. When it closes, unfinished text is kept in `drafts` and nowhere else. */
export function secretConversation(given: Readable<SecretSurroundings>): Conversation {
  const { selfUserId, friend, identity, messages, drafts } = given.get();
  const { userId } = friend;
  const { controller } = messages;
  const name = () => given.get().friend.displayName;
  const thread = () => controller.get().byPeer.get(userId);
  const block = () => controller.sendBlock(userId);

  const refused = createStore({
    sends: [] as readonly LocalSendFailure[],
    /** Why the last edit of a message was rejected, by message id. */
    edits: NO_REJECTIONS,
  });
  const { refused: unstored } = controller.editing;
  const rejections = derived(
    (here: ReadonlyMap<string, string>, elsewhere: ReadonlyMap<string, string>) =>
      new Map([...elsewhere, ...here]),
  );
  const history = secretHistory(given);

  const unsent = derived(
    (
      pending: readonly SecretPendingSend[],
      failures: readonly LocalSendFailure[],
      peerName: string,
      reason: SecretSendBlock | null,
      messages?: readonly SecretDmRow[],
    ) => secretPendingRows(pending, failures, userId, peerName, reason, messages),
  );
  const unsentRows = () =>
    unsent(controller.get().pending, refused.get().sends, name(), block(), thread()?.messages);

  const authors = derived((peerName: string): AuthorOf => {
    const people = new Map([
      [selfUserId, { name: 'You', isBot: false }],
      [userId, { name: peerName, isBot: false }],
    ]);
    return (id) => people.get(id);
  });
  const names = derived((peerName: string) => [peerName]);
  const readers = derived((displayName: string, avatarAccent?: string, avatarUrl?: string) => [
    { userId, displayName, avatarAccent, avatarUrl },
  ]);

  async function send(text: string, replyTo: SendOptions['replyTo']): Promise<void> {
    const quote = replyTo && { replyTo };
    const reason = await controller.sending.send(userId, text, quote);
    if (reason === null) return;
    const at = systemClock.now();
    const failure = { nonce: localFailureNonce(at), text, at, reason, ...quote };
    refused.set({ ...refused.get(), sends: [...refused.get().sends, failure] });
  }

  /** The reference by which the friend's devices find the quoted message. */
  function quotedAs(messageId: string | undefined): SendOptions['replyTo'] {
    const view = thread()?.messages.find(({ id }) => id === messageId)?.secretRow;
    return view?.state === 'ok' ? { fromUserId: view.fromUserId, uuid: view.uuid } : undefined;
  }

  function takeRefused(nonce: string): LocalSendFailure | undefined {
    const { sends } = refused.get();
    const taken = sends.find((failure) => failure.nonce === nonce);
    if (taken) refused.set({ ...refused.get(), sends: sends.filter((failure) => failure !== taken) });
    return taken;
  }

  async function edit(messageId: string, text: string): Promise<void> {
    const reason = await controller.editing.edit(userId, messageId, text);
    if (reason === null) return;
    refused.set({ ...refused.get(), edits: withKey(refused.get().edits, messageId, reason) });
    showAlert(refusalLabel(reason, name(), TEXT.editFailed));
  }

  const forwardOut = ({ id, fromUserId, body }: ThreadMessage) => {
    const { confirmTitle, confirmBody, confirmOk, theyDont } = TEXT.forwarding;
    const authorName = fromUserId === selfUserId ? 'You' : name();
    const refusal = () => (controller.consent.isAllowed(userId) ? null : theyDont(name()));
    const onPress = () => given.get().onForwardOut({ messageId: id, body, authorName, refusal });
    showAlert(confirmTitle, confirmBody, [CANCEL, { text: confirmOk, onPress }]);
  };

  return {
    subscribe: subscribeToAll(given, controller, identity.controller, refused, unstored),
    selfUserId,
    isSecret: true,
    secretRef: `secret:${userId}`,
    drafts,
    get title() {
      return TEXT.title(name());
    },
    get emptyText() {
      const { vault, status } = identity.controller.state;
      // On an approved phone, messages that it can't open have rows of their own.
      return certifiedView(vault) || status?.hasIdentity === false ? '' : TEXT.olderNote();
    },
    history,
    people: {
      get resolveAuthor() {
        return authors(name());
      },
      blockedIds: NO_IDS,
      get typingNames() {
        return thread()?.typing ? names(name()) : NOBODY;
      },
      get receipt() {
        const { messages: rows = [], readUpTo, readAt } = thread() ?? {};
        const last = rows.findLast((row) => !isControlRow(row));
        return dmReceiptLabel(
          {
            last: last && { ...last, fromUserId: secretAuthorOf(last) },
            myId: selfUserId,
            readUpTo: readUpTo ?? 0,
            readAt: readAt ?? undefined,
            parked: false,
            unsentAfter: hasUnsentAfter(unsentRows().rows),
          },
          systemClock.now(),
        );
      },
      get seenBy() {
        const { displayName, avatarAccent, avatarUrl } = given.get().friend;
        return readers(displayName, avatarAccent, avatarUrl);
      },
      get seenByAt() {
        const isLine = ({ sealed }: ThreadMessage) => sealed?.system === true;
        const hasReceipt = !hasFailed(unsentRows().rows);
        const upTo = thread()?.readUpTo ?? 0;
        return dmSeenMarkerId(history.messages, selfUserId, upTo, false, isLine, hasReceipt);
      },
    },
    writing: {
      get canPost() {
        return !blocksComposer(block());
      },
      canAttach: false,
      placeholder: TEXT.composerPlaceholder,
      textCap: MAX_TEXT_LEN,
      mentionCandidates: [],
      send: (text, extras) => void send(text, quotedAs(extras?.replyToId)),
      sendTyping: (isTyping) => controller.typing(userId, isTyping),
    },
    actions: {
      react: (...reaction) => controller.react(...reaction),
      edit: (messageId, text) => void edit(messageId, text),
      remove: (messageId) => controller.remove(messageId),
      get forwardOut() {
        return controller.consent.isAllowed(userId) ? forwardOut : undefined;
      },
    },
    unsent: {
      get sends() {
        return unsentRows().rows;
      },
      get wordings() {
        return unsentRows().wordings;
      },
      retry(nonce) {
        if (!isLocalFailureNonce(nonce)) return controller.sending.retry(nonce);
        const failure = takeRefused(nonce);
        if (failure) void send(failure.text, failure.replyTo);
      },
      discard(nonce) {
        if (isLocalFailureNonce(nonce)) takeRefused(nonce);
        else controller.sending.discard(nonce);
      },
    },
    // Secret messages are never shortened, so this has nothing to load and only reports rejected edits.
    longText: {
      get editRejections() {
        return rejections(refused.get().edits, unstored.get());
      },
      clearEditRejection(messageId) {
        refused.set({ ...refused.get(), edits: withoutKey(refused.get().edits, messageId) });
        unstored.set(withoutKey(unstored.get(), messageId));
      },
      // Its drafts are never stored, so no edit in them outlives its answer.
      awaitsEdit: () => true,
      fullText: () => null,
      fetchFull: async () => null,
      cachedVersion: () => null,
    },
  };
}
