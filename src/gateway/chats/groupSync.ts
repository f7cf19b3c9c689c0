import { type Clock, systemClock } from '../../platform/clock';
import { LiveMap } from '../../state/live';
import { apiOf } from '../../state/store';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { Group } from '../../vocabulary/people/people';
import type { KeptSends } from '../contracts';
import { connectionFrames } from '../line/frames';
import type { Send } from '../line/sentFrames';
import { peopleFrames } from '../people/frames';
import { withPresence } from '../people/presence';
import { createSynchroniser, type Handlers } from '../synchroniser';
import type { Belated } from './belatedAlerts';
import { messageFrames } from './frames';
import type { groupSends } from './sends';
import { type NotificationHost, Threads } from './threads';

export interface GroupSyncOptions extends NotificationHost {
  readonly send: Send<typeof groupSends>;
  readonly sends: KeptSends;
  readonly selfId: () => string | null;
  readonly blockedIds: () => ReadonlySet<string>;
  readonly isLive: () => boolean;
  readonly onGroupMessage?:
    | ((
        message: ChatMessage,
        group: Group,
        senderName: string,
        isMention: boolean,
        belated?: Belated,
      ) => void)
    | undefined;
  readonly onGroupCreated?: ((group: Group) => void) | undefined;
  readonly onGroupError?: ((error: string) => void) | undefined;
  readonly onGroupReadElsewhere?: ((groupId: string, upToTs: number) => void) | undefined;
  readonly clock?: Clock;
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
  /** Each person's groups, worked out at the first presence frame after the groups have changed. */
  let groupsOf: ReadonlyMap<string, readonly string[]> | null = null;
  /** The group whose call this device is in. */
  let callGroup: string | null = null;

  const names = (groupId: string) => ({ groupId });

  const threads = new Threads({
    ...options,
    family: {
      prefix: 'group',
      removal: 'group-delete',
      alertsInView: false,
      addressOf: (groupId) => ({ names: names(groupId) }),
    },
    clock,
    selfId: options.selfId,
    isBlocked: (id) => options.blockedIds().has(id),
    onAllRead: ({ groupId = '' }) => options.onGroupReadElsewhere?.(groupId, clock.now()),
    onAlert(message, groupId, isMention, belated) {
      const group = groups.get(groupId);
      const sender = group?.members.find((m) => m.userId === message.fromUserId);
      const name = sender?.displayName ?? 'Someone';
      if (group) options.onGroupMessage?.(message, group, name, isMention, belated);
    },
  });
  const groups = new LiveMap<string, Group>(threads.signal);
  const calls = new LiveMap<string, readonly string[]>(threads.signal);

  const actions = {
    createGroup(memberIds: readonly string[], name: string) {
      creating = true;
      send({ type: 'group-create', memberIds, name });
    },
    addGroupMember: (groupId: string, userId: string) =>
      void send({ type: 'group-add-member', groupId, userId }),
    leaveGroup: (groupId: string) => void send({ type: 'group-leave', groupId }),
    setGroupAiPosts: (groupId: string, allow: boolean) => void send({ type: 'group-ai-set', groupId, allow }),
    sendGroupCallJoin(groupId: string) {
      callGroup = groupId;
      send({ type: 'group-call-join', groupId });
    },
    sendGroupCallLeave(groupId: string) {
      if (callGroup === groupId) callGroup = null;
      send({ type: 'group-call-leave', groupId });
    },
  };

  const api = apiOf(threads.signal, actions, threads.lists, () => ({
    all: groups.snapshot,
    /** Who is in each group's call. */
    calls: calls.snapshot,
  }));

  const frames = { ...connectionFrames, ...peopleFrames, ...messageFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok'({ features }) {
      threads.onAuthOk(features);
      calls.clear();
      if (callGroup !== null) send({ type: 'group-call-join', groupId: callGroup });
    },
    'features-update': ({ features }) => threads.windows.allowJumps(features.jumpToMessage === true),
    presence(frame) {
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
    'group-list'(frame) {
      groupsOf = null;
      groups.replace(new Map(frame.groups.map((g) => [g.id, g])));
      const isListed = (id: string) => groups.has(id);
      threads.lose(isListed);
      calls.keep(isListed);
    },
    'conversation-list': ({ conversations }) =>
      threads.onList(conversations.filter((c) => c.kind === 'group')),
    'group-upsert'({ group }) {
      const isNew = !groups.has(group.id);
      groupsOf = null;
      groups.set(group.id, group);
      if (!isNew) return;
      // Others may have talked there before: the list of conversations shows their last message.
      threads.windows.askNewest(group.id, names(group.id));
      if (!creating) return;
      creating = false;
      options.onGroupCreated?.(group);
    },
    'group-removed'({ groupId }) {
      const isOther = (id: string) => id !== groupId;
      threads.lose(isOther);
      groups.delete(groupId);
      calls.delete(groupId);
    },
    'group-message': ({ message }) => threads.onMessage(message.groupId, names(message.groupId), message),
    'group-history': (frame) => threads.onHistory(frame.groupId, frame),
    'group-typing': (frame) => threads.onTyping(frame.groupId, frame.fromUserId, frame.isTyping),
    'group-call-state'({ groupId, participantIds }) {
      if (participantIds.length) calls.set(groupId, participantIds);
      else calls.delete(groupId);
    },
    'group-edited': (frame) => threads.onEdited(frame.groupId, frame),
    'group-deleted': (frame) => threads.onDeleted(frame.groupId, frame.messageId),
    'group-reaction': (frame) => threads.onReaction(frame.groupId, frame),
    'group-pinned': (frame) => threads.onPinned(frame.groupId, frame),
    'group-pins': (frame) => threads.pins.set(frame.groupId, frame.messages),
    'read-elsewhere'(frame) {
      if (frame.kind !== 'group') return;
      const left = threads.counts.onReadElsewhere(frame.id, frame);
      if (!left.unread) options.onGroupReadElsewhere?.(frame.id, frame.upToTs);
    },
    'group-receipt': (frame) => threads.onReceipt(frame.groupId, frame.userId, frame.upToTs),
    'group-rejected': (frame) => threads.pending.onRejected(frame.clientNonce, frame.reason),
    'group-error'({ error }) {
      creating = false;
      options.onGroupError?.(error);
    },
  };

  const sync = createSynchroniser({
    api,
    frames,
    handlers,
    reset() {
      threads.reset();
      groups.clear();
      calls.clear();
      creating = false;
      callGroup = null;
    },
    dispose: () => threads.dispose(),
  });
  return Object.assign(sync, threads.outbox, { threads });
}

export type GroupSync = ReturnType<typeof createGroupSync>;
export type GroupApi = GroupSync['api'];
