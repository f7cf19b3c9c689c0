import { type Clock, systemClock } from '../platform/clock';
import type { ChatMessage, Mention } from '../vocabulary/messages';
import type { ConversationSummary, CustomStatus, Group, PresenceStatus } from '../vocabulary/people';
import { sameCustomStatus } from '../vocabulary/presence';
import type { Holder, OutboxEntry, SendFrame, SendingSynchroniser, ServerFeatures } from './contracts';
import { dispatcher, type Handlers } from './dispatch';
import { LiveMap, liveApi } from './live';
import {
  type EditedFrame,
  type HistoryFrame,
  type PinnedFrame,
  type ReactionFrame,
  type ReadElsewhereFrame,
  Threads,
} from './threads';

export interface GroupSyncOptions {
  readonly send: SendFrame;
  readonly selfIdRef: Holder<string | null>;
  readonly blockedIdsRef: Holder<ReadonlySet<string>>;
  readonly isLive: () => boolean;
  readonly isFocused?: (() => boolean) | undefined;
  readonly onGroupMessage?:
    | ((message: ChatMessage, group: Group, senderName: string, isMention: boolean) => void)
    | undefined;
  readonly onGroupCreated?: ((group: Group) => void) | undefined;
  readonly onGroupError?: ((error: string) => void) | undefined;
  readonly onGroupReadElsewhere?: ((groupId: string, upToTs: number) => void) | undefined;
  readonly clock?: Clock;
}

export interface PresenceFrame {
  readonly userId: string;
  readonly status: PresenceStatus;
  readonly lastSeen: number | null;
  readonly mobile?: boolean;
  readonly customStatus: CustomStatus | null;
}

/** The member as the frame says, or the very same record when it says nothing new. */
export function withPresence<M extends Omit<PresenceFrame, 'mobile'>>(member: M, frame: PresenceFrame): M {
  const { status, lastSeen, customStatus } = frame;
  const same =
    member.status === status &&
    member.lastSeen === lastSeen &&
    sameCustomStatus(member.customStatus, customStatus);
  if (same) return member;
  // Set one by one: a copy with three new fields in the literal takes three times as long here.
  const next: { -readonly [Field in keyof M]: M[Field] } = { ...member };
  next.status = status;
  next.lastSeen = lastSeen;
  next.customStatus = customStatus;
  return next;
}

function membershipsOf(groups: Iterable<readonly [string, Group]>): ReadonlyMap<string, readonly string[]> {
  const ids = new Map<string, string[]>();
  for (const [id, { members }] of groups) {
    for (const { userId } of members) {
      const own = ids.get(userId);
      if (own) own.push(id);
      else ids.set(userId, [id]);
    }
  }
  return ids;
}

/** The account's groups: who is in them, what is said there, and who is in a call. */
export function createGroupSync(options: GroupSyncOptions) {
  const { send, clock = systemClock } = options;
  /** Set from a "create" until its group, or a refusal, arrives. */
  let creating = false;
  /** The groups of each person, worked out when a presence first asks after the groups have changed. */
  let groupsOf: ReadonlyMap<string, readonly string[]> | null = null;
  /** The group whose call this device is in. */
  let callGroup: string | null = null;

  const threads = new Threads({
    family: { prefix: 'group', alertsInView: false, readMarks: true },
    clock,
    send,
    selfId: () => options.selfIdRef.current,
    isLive: options.isLive,
    isFocused: options.isFocused,
    isBlocked: (id) => options.blockedIdsRef.current.has(id),
    onAlert(message, groupId, isMention) {
      const group = groups.get(groupId);
      const sender = group?.members.find((m) => m.userId === message.fromUserId);
      if (group) options.onGroupMessage?.(message, group, sender?.displayName ?? 'Someone', isMention);
    },
  });
  const groups = new LiveMap<string, Group>(threads.live);
  const calls = new LiveMap<string, readonly string[]>(threads.live);
  const names = (groupId: string) => ({ groupId });

  const actions = {
    createGroup(memberIds: readonly string[], name: string) {
      creating = true;
      send({ type: 'group-create', memberIds, name });
    },
    addGroupMember: (groupId: string, userId: string) =>
      void send({ type: 'group-add-member', groupId, userId }),
    leaveGroup: (groupId: string) => void send({ type: 'group-leave', groupId }),
    setGroupAiPosts: (groupId: string, allow: boolean) => void send({ type: 'group-ai-set', groupId, allow }),
    sendGroupMessage: (groupId: string, body: string, extras?: Readonly<Record<string, unknown>>) =>
      threads.sendMessage(groupId, names(groupId), body, extras),
    retryPendingGroupSend(groupId: string, nonce: string) {
      const row = threads.pending.takeFailed(groupId, nonce);
      if (row) actions.sendGroupMessage(groupId, row.body, row.extra);
    },
    discardPendingGroupSend: (groupId: string, nonce: string) =>
      void threads.pending.takeFailed(groupId, nonce),
    editGroupMessage: (
      groupId: string,
      messageId: string,
      newBody: string,
      mentions: readonly Mention[],
      baseEditedAt?: number,
    ) =>
      void send({
        type: 'group-edit',
        groupId,
        messageId,
        newBody,
        mentions,
        ...(baseEditedAt === undefined ? {} : { baseEditedAt }),
      }),
    deleteGroupMessage: (groupId: string, messageId: string) =>
      void send({ type: 'group-delete', groupId, messageId }),
    reactGroupMessage: (groupId: string, messageId: string, emoji: string, add: boolean) =>
      void send({ type: 'group-react', groupId, messageId, emoji, add }),
    pinGroupMessage: (groupId: string, messageId: string, pinned: boolean) =>
      void send({ type: 'group-pin', groupId, messageId, pinned }),
    requestGroupPins: (groupId: string) => void send({ type: 'group-pins-req', groupId }),
    requestGroupHistory: (groupId: string) => threads.requestHistory(names(groupId)),
    loadOlderGroupHistory: (groupId: string) => threads.loadOlder(groupId, names(groupId)),
    jumpToGroupMessage: (groupId: string, messageId: string) =>
      threads.jump(groupId, names(groupId), messageId),
    returnGroupToPresent: (groupId: string) => threads.returnToPresent(groupId, names(groupId)),
    cancelGroupJump: (groupId: string) => threads.cancelJump(groupId),
    landOnGroupMessage: (groupId: string, messageId: string) => threads.jumpTarget.set(groupId, messageId),
    clearGroupJumpTarget: (groupId: string) => threads.jumpTarget.delete(groupId),
    markGroupRead: (groupId: string) => threads.markRead(groupId),
    sendGroupRead: (groupId: string, upToTs: number) => threads.sendRead(groupId, names(groupId), upToTs),
    setActiveGroup: (groupId: string | null) => threads.setActive(groupId, groupId ? names(groupId) : {}),
    sendGroupTyping: (groupId: string, isTyping: boolean) =>
      void send({ type: 'group-typing', groupId, isTyping }),
    sendGroupCallJoin(groupId: string) {
      callGroup = groupId;
      send({ type: 'group-call-join', groupId });
    },
    sendGroupCallLeave(groupId: string) {
      if (callGroup === groupId) callGroup = null;
      send({ type: 'group-call-leave', groupId });
    },
  };

  const api = liveApi(
    [threads.live],
    () => ({
      groups: groups.snapshot,
      groupMessages: threads.messages.snapshot,
      groupUnread: threads.unread.snapshot,
      groupMentionUnread: threads.mentionUnread.snapshot,
      groupPins: threads.pins.snapshot,
      groupHasMore: threads.hasMore.snapshot,
      groupHasMoreNewer: threads.hasMoreNewer.snapshot,
      groupTyping: threads.typing.snapshot,
      groupCalls: calls.snapshot,
      groupReads: threads.reads.snapshot,
      groupJumpTarget: threads.jumpTarget.snapshot,
      pendingGroupSends: threads.pending.rows,
    }),
    actions,
  );

  const handlers: Handlers = {
    'auth-ok'(frame: { features?: ServerFeatures }) {
      threads.onAuthOk(frame.features ?? {});
      calls.clear();
      if (callGroup !== null) send({ type: 'group-call-join', groupId: callGroup });
    },
    presence(frame: PresenceFrame) {
      groupsOf ??= membershipsOf(groups.entries());
      for (const id of groupsOf.get(frame.userId) ?? []) {
        const group = groups.get(id);
        if (!group) continue;
        const at = group.members.findIndex((m) => m.userId === frame.userId);
        const member = group.members[at];
        const next = member && withPresence(member, frame);
        if (next && next !== member) groups.set(id, { ...group, members: group.members.with(at, next) });
      }
    },
    'group-list'(frame: { groups: readonly Group[] }) {
      groupsOf = null;
      groups.replace(new Map(frame.groups.map((g) => [g.id, g])));
      const isListed = (id: string) => groups.has(id);
      threads.keep(isListed, { rows: false, reads: true });
      calls.keep(isListed);
      threads.forgetSentReads();
    },
    'conversation-list': (frame: { conversations: readonly ConversationSummary[] }) =>
      threads.recount(frame.conversations.filter((c) => c.kind === 'group')),
    'group-upsert'({ group }: { group: Group }) {
      const created = creating && !groups.has(group.id);
      groupsOf = null;
      groups.set(group.id, group);
      if (!created) return;
      creating = false;
      options.onGroupCreated?.(group);
    },
    'group-removed'({ groupId }: { groupId: string }) {
      const isOther = (id: string) => id !== groupId;
      threads.keep(isOther, { rows: true, reads: true });
      groups.delete(groupId);
      calls.delete(groupId);
    },
    'group-message': ({ message }: { message: ChatMessage }) => {
      const groupId = message.groupId ?? '';
      threads.onMessage(groupId, names(groupId), message);
    },
    'group-history': (frame: HistoryFrame & { groupId: string }) =>
      void threads.onHistory(frame.groupId, frame),
    'group-typing': (frame: { groupId: string; fromUserId: string; isTyping: boolean }) =>
      threads.onTyping(frame.groupId, frame.fromUserId, frame.isTyping),
    'group-call-state'({ groupId, participantIds }: { groupId: string; participantIds: readonly string[] }) {
      if (participantIds.length) calls.set(groupId, participantIds);
      else calls.delete(groupId);
    },
    'group-edited': (frame: EditedFrame & { groupId: string }) => threads.onEdited(frame.groupId, frame),
    'group-deleted': (frame: { groupId: string; messageId: string }) =>
      threads.onDeleted(frame.groupId, frame.messageId),
    'group-reaction': (frame: ReactionFrame & { groupId: string }) =>
      threads.onReaction(frame.groupId, frame),
    'group-pinned': (frame: PinnedFrame & { groupId: string }) => threads.onPinned(frame.groupId, frame),
    'group-pins': (frame: { groupId: string; messages: readonly ChatMessage[] }) =>
      threads.pins.set(frame.groupId, frame.messages),
    'read-elsewhere'(frame: ReadElsewhereFrame) {
      if (frame.kind !== 'group') return;
      threads.onReadElsewhere(frame.id, frame);
      options.onGroupReadElsewhere?.(frame.id, frame.upToTs);
    },
    'group-receipt': (frame: { groupId: string; userId: string; upToTs: number }) =>
      threads.onReceipt(frame.groupId, frame.userId, frame.upToTs),
    'group-rejected': (frame: { clientNonce: string; reason: string }) =>
      threads.pending.onRejected(frame.clientNonce, frame.reason),
    'group-error'({ error }: { error: string }) {
      creating = false;
      options.onGroupError?.(error);
    },
  };

  return {
    get api() {
      return api();
    },
    handle: dispatcher(handlers),
    reset() {
      threads.reset();
      groups.clear();
      calls.clear();
      creating = false;
      callGroup = null;
    },
    restoreOutbox: (entries: readonly OutboxEntry[]) => threads.pending.restore(entries),
    outboxDropped: (entries: readonly OutboxEntry[]) => threads.pending.dropped(entries),
    subscribe: (listener: () => void) => threads.live.subscribe(listener),
    dispose: () => threads.dispose(),
  } satisfies SendingSynchroniser<unknown>;
}

export type GroupSync = ReturnType<typeof createGroupSync>;
export type GroupApi = GroupSync['api'];
