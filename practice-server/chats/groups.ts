import { groupTag } from '../../src/account/notifications/notificationTags';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { groupLabel } from '../../src/vocabulary/people/names';
import type { Group } from '../../src/vocabulary/people/people';
import type { Concern } from '../concern';
import { text, texts } from '../fields';
import type { Hub } from '../hub';
import { newId } from '../ids';
import type { Account } from '../people/accounts';
import { memberCard } from '../people/presence';
import { type Call, enterCall, isNewCall, leaveCall } from '../rooms/callRooms';
import { forgetThread, groupsIn, threadOf } from './chatRecords';
import { memberReads, post, registerKind, type ThreadKind, threadFrames } from './threadFrames';

const groupsOf = (userId: string, hub: Hub): Group[] =>
  [...groupsIn(hub.world).values()].filter((g) => g.members.some((m) => m.userId === userId));

/** The stored group with its members as the reader sees them now. */
function groupView(group: Group, readerId: string, { world }: Hub): Group {
  const reader = world.accounts.get(readerId);
  return {
    ...group,
    roomId: group.id,
    members: group.members.flatMap(({ userId }) => {
      const account = world.accounts.get(userId);
      return account ? [memberCard(account, reader)] : [];
    }),
  };
}

const idsOf = (group: Group): string[] => group.members.map((m) => m.userId);

/** The group that a frame names, if this person is in it. */
function ownGroup(me: Account, frame: Frame, hub: Hub): Group | undefined {
  const group = groupsIn(hub.world).get(text(frame, 'groupId'));
  return group && idsOf(group).includes(me.id) ? group : undefined;
}

const kind: ThreadKind = registerKind({
  prefix: 'group',
  messageType: 'group-message',
  deleteType: 'group-delete',
  refPrefix: 'group',
  refField: 'groupId',
  locate(me, frame, hub) {
    const group = ownGroup(me, frame, hub);
    if (!group) return undefined;
    const names = { groupId: group.id };
    return {
      kind,
      thread: threadOf(hub.world, `group:${group.id}`),
      ref: `group:${group.id}`,
      title: groupLabel(group, me.id),
      audience: idsOf(group),
      names: () => names,
      tagFor: () => groupTag(group.id),
      headline: (_message, reader) => groupLabel(group, reader),
      messageFields: names,
      may: { post: true, attach: true, react: true, pin: true, moderate: false },
    };
  },
  idsOf: (me, hub) => groupsOf(me.id, hub).map((g) => g.id),
  ...memberReads,
});

const groupCall = (groupId: string): Call => ({
  key: `group:${groupId}`,
  roomId: groupId,
  audience(hub) {
    const group = groupsIn(hub.world).get(groupId);
    return group ? idsOf(group) : [];
  },
  state: (_reader, participantIds) => ({ type: 'group-call-state', groupId, participantIds }),
});

function announce(group: Group, hub: Hub): void {
  hub.push(idsOf(group), (reader) => ({ type: 'group-upsert', group: groupView(group, reader, hub) }));
}

export const groups: Concern = {
  frames: {
    ...threadFrames(kind),
    'group-call-join'(from, frame, hub) {
      const place = kind.locate(from.account, frame, hub);
      if (!place) return;
      const call = groupCall(text(frame, 'groupId'));
      const isNew = isNewCall(call.key, from, hub);
      enterCall(from, call, hub);
      if (isNew) post(place, { fromUserId: from.account.id, body: '', kind: 'call' }, hub);
    },
    'group-call-leave': (from, frame, hub) => leaveCall(from, hub, `group:${text(frame, 'groupId')}`),
    'group-create'(from, frame, hub) {
      const invited = texts(frame, 'memberIds').filter((id) => from.account.friends.has(id));
      if (!invited.length) return from.send({ type: 'group-error', error: 'no-members' });
      const members = [from.account.id, ...new Set(invited)].map((id) =>
        memberCard(hub.world.accounts.get(id)!),
      );
      const group: Group = {
        id: newId(),
        name: text(frame, 'name').trim().slice(0, 64),
        ownerId: from.account.id,
        members,
      };
      groupsIn(hub.world).set(group.id, group);
      announce(group, hub);
    },
    'group-add-member'(from, frame, hub) {
      const group = ownGroup(from.account, frame, hub);
      const added = hub.world.accounts.get(text(frame, 'userId'));
      if (!group || !added || !from.account.friends.has(added.id) || idsOf(group).includes(added.id)) {
        return from.send({ type: 'group-error', error: 'not-allowed' });
      }
      const next = { ...group, members: [...group.members, memberCard(added)] };
      groupsIn(hub.world).set(group.id, next);
      announce(next, hub);
    },
    'group-leave'(from, frame, hub) {
      const group = ownGroup(from.account, frame, hub);
      if (!group) return;
      const me = from.account.id;
      const members = group.members.filter((m) => m.userId !== me);
      for (const client of hub.clientsOf(me)) leaveCall(client, hub, `group:${group.id}`);
      hub.push([me], { type: 'group-removed', groupId: group.id });
      if (!members.length) {
        groupsIn(hub.world).delete(group.id);
        forgetThread(hub.world, `group:${group.id}`);
        return;
      }
      const next = { ...group, members, ownerId: group.ownerId === me ? members[0]!.userId : group.ownerId };
      groupsIn(hub.world).set(group.id, next);
      announce(next, hub);
    },
    'group-ai-set'(from, frame, hub) {
      const group = ownGroup(from.account, frame, hub);
      if (group?.ownerId !== from.account.id) return;
      const next = { ...group, aiPosts: frame.allow === true };
      groupsIn(hub.world).set(group.id, next);
      announce(next, hub);
    },
  },
  admits(roomId, userId, hub) {
    const group = groupsIn(hub.world).get(roomId);
    return group?.members.some((member) => member.userId === userId);
  },
  companionsOf: ({ id }, hub) => groupsOf(id, hub).flatMap(idsOf),
  renewed({ id }, hub) {
    for (const group of groupsOf(id, hub)) announce(group, hub);
  },
  welcome(client, hub) {
    const { id } = client.account;
    const own = groupsOf(id, hub).map((g) => groupView(g, id, hub));
    client.send({ type: 'group-list', groups: own });
  },
};
