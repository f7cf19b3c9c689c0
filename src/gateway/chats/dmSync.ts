import { type Clock, systemClock } from '../../platform/clock';
import { derived, LiveMap } from '../../state/live';
import { apiOf } from '../../state/store';
import { findDmConv } from '../../vocabulary/chat/conversationState';
import type { ChatMessage, Mention } from '../../vocabulary/chat/messages';
import { advanceReadCursor, type ReadCursor, readCursorFromHistory } from '../../vocabulary/chat/receipts';
import type { Friend } from '../../vocabulary/people/people';
import type { Frame, Holder, KeptSends, SendFrame } from '../contracts';
import { connectionFrames } from '../line/frames';
import { peopleFrames } from '../people/frames';
import { createSynchroniser, type Handlers } from '../synchroniser';
import { messageFrames } from './frames';
import { Threads } from './threads';

export interface DmSyncOptions {
  readonly send: SendFrame;
  readonly sends: KeptSends;
  readonly selfIdRef: Holder<string | null>;
  readonly friendsRef: Holder<readonly Friend[]>;
  readonly isLive: () => boolean;
  readonly onDirectMessage?:
    | ((message: ChatMessage, senderLabel: string, isMention: boolean) => void)
    | undefined;
  readonly onReadElsewhere?: ((userId: string, upToTs: number) => void) | undefined;
  readonly clock?: Clock;
}

/** Frames of secret threads share these types, but their content is not for this synchroniser. */
export function isSecretDmFrame(frame: Frame): boolean {
  switch (frame.type) {
    case 'dm':
      return !!(frame.message as ChatMessage | undefined)?.envelope;
    case 'dm-edited':
      return !!frame.envelope;
    case 'dm-history':
    case 'dm-pins':
    case 'dm-typing':
    case 'dm-receipt':
      return frame.secret === true;
    case 'read-elsewhere':
      return frame.kind === 'dm' && frame.secret === true;
    default:
      return false;
  }
}

/** The plain direct messages with each friend: what is loaded, what is unread, what is on its way. */
export function createDmSync(options: DmSyncOptions) {
  const { send, sends, selfIdRef, friendsRef, clock = systemClock } = options;

  const names = (withUserId: string) => ({ withUserId });
  const nameOf = (userId: string): string =>
    friendsRef.current.find((f) => f.userId === userId)?.displayName ?? 'Friend';

  const threads = new Threads({
    family: {
      prefix: 'dm',
      alertsInView: true,
      readMarks: false,
      namesOf: names,
    },
    clock,
    send,
    sends,
    selfId: () => selfIdRef.current,
    isLive: options.isLive,
    onAlert: (message, _key, isMention) =>
      options.onDirectMessage?.(
        message,
        nameOf(message.fromUserId) + (message.ai && !message.editedAt ? ' (AI)' : ''),
        isMention,
      ),
  });
  const { signal } = threads;

  /** How far each friend has read. */
  const cursors = new LiveMap<string, ReadCursor>(signal);

  /** Frames about a message don't say in which thread it stands. */
  const holderOf = (messageId: string, likely = '') =>
    threads.windows.messages.now(likely)?.some((m) => m.id === messageId)
      ? likely
      : findDmConv(threads.windows.messages.lists(), messageId);

  const actions = {
    sendDm: (userId: string, body: string, extra?: Readonly<Record<string, unknown>>) =>
      threads.sendMessage(userId, { toUserId: userId }, body, extra),
    retryPendingDm: (userId: string, nonce: string) =>
      threads.retry(userId, nonce, () => ({ toUserId: userId })),
    discardPendingDm: (userId: string, nonce: string) => void threads.pending.takeFailed(userId, nonce),
    requestHistory: (userId: string) => void threads.windows.request(userId, names(userId)),
    loadOlderHistory: (userId: string) => threads.windows.loadOlder(userId, names(userId)),
    jumpToMessage: (userId: string, messageId: string) =>
      threads.windows.jump(userId, names(userId), messageId),
    landOnMessage: (userId: string, messageId: string) => threads.jumpTarget.set(userId, messageId),
    clearJumpTarget: (userId: string) => threads.jumpTarget.delete(userId),
    returnToPresent: (userId: string) => threads.windows.returnToPresent(userId, names(userId)),
    cancelJump: (userId: string) => threads.windows.cancelJump(userId),
    markRead: (userId: string) => threads.counts.markRead(userId),
    setActiveConversation: (userId: string | null) => threads.setActive(userId, userId ? names(userId) : {}),
    seeDm: (userId: string, messageId: string | null) => threads.see(userId, messageId),
    sendRead: (userId: string, upToTs: number) => threads.counts.sendRead(userId, names(userId), upToTs),
    setReadReceipts: (enabled: boolean) => void send({ type: 'set-read-receipts', enabled }),
    sendDmTyping: (toUserId: string, isTyping: boolean) =>
      void send({ type: 'dm-typing', toUserId, isTyping }),
    editDm: (messageId: string, newBody: string, mentions: readonly Mention[], baseEditedAt?: number) =>
      void send({
        type: 'dm-edit',
        messageId,
        newBody,
        mentions,
        ...(baseEditedAt === undefined ? {} : { baseEditedAt }),
      }),
    deleteDm: (messageId: string) =>
      threads.removeMessage(holderOf(messageId), { type: 'dm-delete', messageId }),
    reactDm: (messageId: string, emoji: string, add: boolean) =>
      void send({ type: 'dm-react', messageId, emoji, add }),
    pinDm: (messageId: string, pinned: boolean) => void send({ type: 'dm-pin', messageId, pinned }),
    requestDmPins: (userId: string) => void send({ type: 'dm-pins-req', ...names(userId) }),
  };

  const receiptsOf = derived(
    (all: typeof cursors.snapshot) => new Map([...all].map(([id, c]) => [id, c.upTo])),
  );
  const receiptTimesOf = derived(
    (all: typeof cursors.snapshot) =>
      new Map([...all].flatMap(([id, c]) => (c.at === undefined ? [] : [[id, c.at]]))),
  );
  const typingOf = derived(
    (all: typeof threads.typing.snapshot) => new Map([...all].map(([id, who]) => [id, who.get(id) ?? false])),
  );

  const api = apiOf(signal, actions, () => ({
    dms: threads.windows.messages.snapshot,
    newestDms: threads.newest.known.snapshot,
    unread: threads.counts.unread.snapshot,
    mentionUnread: threads.counts.mentions.snapshot,
    pins: threads.pins.snapshot,
    hasMoreHistory: threads.windows.hasMore.snapshot,
    hasMoreNewerHistory: threads.windows.hasMoreNewer.snapshot,
    pendingDms: threads.pending.rows,
    jumpTarget: threads.jumpTarget.snapshot,
    receipts: receiptsOf(cursors.snapshot),
    receiptTimes: receiptTimesOf(cursors.snapshot),
    typing: typingOf(threads.typing.snapshot),
  }));

  const frames = { ...connectionFrames, ...peopleFrames, ...messageFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok': ({ features }) => threads.onAuthOk(features),
    'friend-list'({ friends }) {
      const ids = new Set(friends.map((f) => f.userId));
      threads.keep((key) => ids.has(key), { rows: false });
    },
    'conversation-list'({ conversations }) {
      threads.windows.markResync();
      threads.onList(conversations.filter((c) => c.kind === 'dm'));
    },
    dm({ message }) {
      const other = message.fromUserId === selfIdRef.current ? message.toUserId : message.fromUserId;
      threads.onMessage(other, names(other), message);
    },
    'dm-rejected': (frame) => threads.pending.onRejected(frame.clientNonce, frame.reason, frame.toUserId),
    'dm-typing': (frame) => threads.onTyping(frame.fromUserId, frame.fromUserId, frame.isTyping),
    'dm-history'(frame) {
      const taken = threads.onHistory(frame.withUserId, frame);
      if (!taken || frame.before !== undefined || frame.aroundId !== undefined) return;
      cursors.set(frame.withUserId, readCursorFromHistory(frame.readUpTo, frame.readAt));
    },
    'read-elsewhere'(frame) {
      if (frame.kind !== 'dm') return;
      threads.counts.onReadElsewhere(frame.id, frame);
      options.onReadElsewhere?.(frame.id, frame.upToTs);
    },
    'dm-receipt'(frame) {
      if (frame.state === 'read') {
        cursors.replace(advanceReadCursor(cursors.snapshot, frame.byUserId, frame.upToTs, frame.readAt));
      } else threads.onDelivered(frame.byUserId, frame.upToTs);
    },
    'dm-edited'(frame) {
      const key = frame.withUserId ?? holderOf(frame.messageId, frame.fromUserId);
      const author =
        frame.fromUserId ??
        threads.windows.messages.now(key ?? '')?.find((m) => m.id === frame.messageId)?.fromUserId;
      threads.onEdited(key, frame, author);
    },
    'dm-deleted': ({ messageId, withUserId }) =>
      threads.onDeleted(withUserId ?? holderOf(messageId), messageId),
    'dm-reaction': (frame) =>
      threads.onReaction(frame.withUserId ?? holderOf(frame.messageId, frame.userId), frame),
    'dm-pinned'(frame) {
      const key = frame.withUserId ?? holderOf(frame.messageId);
      if (key !== undefined) threads.onPinned(key, frame);
    },
    'dm-pins': (frame) => threads.pins.set(frame.withUserId, frame.messages),
  };

  const sync = createSynchroniser({
    api,
    frames,
    handlers,
    isMeant: (frame) => !isSecretDmFrame(frame),
    reset() {
      threads.reset();
      cursors.clear();
    },
    dispose: () => threads.dispose(),
  });
  return Object.assign(sync, threads.outbox);
}

export type DmSync = ReturnType<typeof createDmSync>;
export type DmApi = DmSync['api'];
