import { type Clock, systemClock } from '../../platform/clock';
import { apiOf } from '../../state/store';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { Friend } from '../../vocabulary/people/people';
import type { Frame, KeptSends } from '../contracts';
import { connectionFrames } from '../line/frames';
import type { Send } from '../line/sentFrames';
import { peopleFrames } from '../people/frames';
import { createSynchroniser, type Handlers } from '../synchroniser';
import type { Belated } from './belatedAlerts';
import { messageFrames } from './frames';
import type { dmSends } from './sends';
import { type NotificationHost, Threads } from './threads';

export interface DmSyncOptions extends NotificationHost {
  readonly send: Send<typeof dmSends>;
  readonly sends: KeptSends;
  readonly selfId: () => string | null;
  readonly friends: () => readonly Friend[];
  readonly isLive: () => boolean;
  readonly onDirectMessage?:
    | ((message: ChatMessage, senderLabel: string, isMention: boolean, belated?: Belated) => void)
    | undefined;
  readonly onReadElsewhere?: ((userId: string, upToTs: number) => void) | undefined;
  readonly clock?: Clock;
}

/** Frames of secret threads have the same types as those of plain messages, but only the secret threads handle them. */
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
  const { send, selfId, friends, clock = systemClock } = options;

  const names = (withUserId: string) => ({ withUserId });
  const nameOf = (userId: string): string =>
    friends().find((f) => f.userId === userId)?.displayName ?? 'Friend';

  /** The friends on the server's last list; null before the first one. */
  let friendIds: ReadonlySet<string> | null = null;

  const threads = new Threads({
    ...options,
    family: {
      prefix: 'dm',
      removal: 'dm-delete',
      whenGone: 'not-friends',
      alertsInView: true,
      addressOf: (friendId) => ({ names: names(friendId), to: { toUserId: friendId }, beside: {} }),
    },
    clock,
    selfId,
    onAllRead: ({ withUserId = '' }) => options.onReadElsewhere?.(withUserId, clock.now()),
    onAlert: (message, _key, isMention, belated) =>
      options.onDirectMessage?.(
        message,
        nameOf(message.fromUserId) + (message.ai && !message.editedAt ? ' (AI)' : ''),
        isMention,
        belated,
      ),
  });
  /** The conversation that holds the message, for frames that don't name it. `likely` is tried first. */
  const holderOf = (messageId: string, likely = '') =>
    threads.windows.at(likely).now.some((m) => m.id === messageId)
      ? likely
      : threads.windows.keyOf(messageId);

  const api = apiOf(
    threads.signal,
    { setReadReceipts: (enabled: boolean) => void send({ type: 'set-read-receipts', enabled }) },
    threads.lists,
  );

  const frames = { ...connectionFrames, ...peopleFrames, ...messageFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok': ({ features }) => threads.onAuthOk(features),
    'features-update': ({ features }) => threads.windows.allowJumps(features.jumpToMessage === true),
    'friend-list'({ friends }) {
      const ids = new Set(friends.map((f) => f.userId));
      threads.lose((key) => ids.has(key));
      // The messages with somebody who is a friend again were dropped when the friendship ended.
      const before = friendIds ?? ids;
      for (const id of ids) if (!before.has(id)) threads.windows.askNewest(id, names(id));
      friendIds = ids;
    },
    'conversation-list'({ conversations }) {
      threads.windows.markResync();
      threads.onList(conversations.filter((c) => c.kind === 'dm'));
    },
    dm({ message }) {
      const other = message.fromUserId === selfId() ? message.toUserId : message.fromUserId;
      threads.onMessage(other, names(other), message);
    },
    'dm-rejected': (frame) => threads.pending.onRejected(frame.clientNonce, frame.reason),
    'dm-typing': (frame) => threads.onTyping(frame.fromUserId, frame.fromUserId, frame.isTyping),
    'dm-history'(frame) {
      const taken = threads.onHistory(frame.withUserId, frame);
      if (!taken || frame.before !== undefined || frame.aroundId !== undefined) return;
      threads.setRead(frame.withUserId, frame.withUserId, frame.readUpTo ?? 0, frame.readAt);
    },
    'read-elsewhere'(frame) {
      if (frame.kind !== 'dm') return;
      const left = threads.counts.onReadElsewhere(frame.id, frame);
      if (!left.unread) options.onReadElsewhere?.(frame.id, frame.upToTs);
    },
    'dm-receipt'(frame) {
      const { byUserId, upToTs, readAt } = frame;
      if (frame.state === 'read') threads.onReceipt(byUserId, byUserId, upToTs, readAt);
      else threads.onDelivered(byUserId, upToTs);
    },
    'dm-edited'(frame) {
      const key = frame.withUserId ?? holderOf(frame.messageId, frame.fromUserId);
      const author =
        frame.fromUserId ??
        threads.windows.at(key ?? '').now.find((m) => m.id === frame.messageId)?.fromUserId;
      threads.onEdited(key, frame, author);
    },
    'dm-deleted'({ messageId, withUserId, fromUserId }) {
      const friendId = fromUserId === selfId() ? undefined : fromUserId;
      threads.onDeleted(withUserId ?? holderOf(messageId, friendId) ?? friendId, messageId, fromUserId);
    },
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
      friendIds = null;
    },
    dispose: () => threads.dispose(),
  });
  return Object.assign(sync, threads.outbox, { threads });
}

export type DmSync = ReturnType<typeof createDmSync>;
