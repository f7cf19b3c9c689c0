import type { Frame } from '../../src/vocabulary/chat/outbox';
import { parseCommunityKind } from '../../src/vocabulary/community/communityKinds';
import { clampKickLockoutMs } from '../../src/vocabulary/community/lockout';
import { PERM } from '../../src/vocabulary/community/permissions';
import { MAX_COMMUNITY_NAME_LEN } from '../../src/vocabulary/limits';
import { forgetThread, threadsIn } from '../chats/chatRecords';
import type { Concern } from '../concern';
import { number, text } from '../fields';
import type { Client, Hub } from '../hub';
import type { Account } from '../people/accounts';
import { callOf, leaveCall } from '../rooms/callRooms';
import {
  announce,
  change,
  communityList,
  memberNews,
  memberView,
  NOT_ALLOWED,
  question,
  refuse,
  request,
  tellMembers,
} from './communityFrames';
import { type CommunityRecord, communitiesIn, newCommunity, outranks } from './communityRecords';

const AUDIT_PAGE = 50;
const MAX_RETENTION_DAYS = 36_500;

const nameIn = (frame: Frame): string => text(frame, 'name').trim().slice(0, MAX_COMMUNITY_NAME_LEN);

export function admit(community: CommunityRecord, account: Account, hub: Hub): void {
  const member = { roleIds: [] };
  const others = [...community.members.keys()];
  community.members.set(account.id, member);
  const now = hub.world.now();
  for (const { id } of community.channels) {
    threadsIn(hub.world).get(`chan:${id}`)?.reads.set(account.id, { upTo: now, at: now, unseen: true });
  }
  announce(community, hub, [account.id]);
  hub.push(others, memberNews(community, account, member, hub));
}

function dismiss(community: CommunityRecord, removedIds: readonly string[], hub: Hub): void {
  const communityId = community.id;
  for (const id of removedIds) community.members.delete(id);
  for (const client of hub.clients) {
    const inside = callOf(client)?.key.startsWith(`community:${communityId}:`);
    if (inside && removedIds.includes(client.account.id)) leaveCall(client, hub);
  }
  hub.push(removedIds, { type: 'community-removed', communityId });
  tellMembers(community, { type: 'community-member-delta', communityId, added: [], removedIds }, hub);
}

function sendBans(community: CommunityRecord, to: Client): void {
  to.send({ type: 'community-bans', communityId: community.id, bans: [...community.bans.values()] });
}

const communitiesOf = (userId: string, hub: Hub): CommunityRecord[] =>
  [...communitiesIn(hub.world).values()].filter((c) => c.members.has(userId));

export const communities: Concern = {
  frames: {
    'community-create'(from, frame, hub) {
      const name = nameIn(frame);
      if (!name) return refuse(from, frame, 'Give the community a name.');
      const community = newCommunity(name, parseCommunityKind(frame.kind), from.account.id, hub.world.now());
      communitiesIn(hub.world).set(community.id, community);
      announce(community, hub);
    },
    'community-update': change(PERM.MANAGE_COMMUNITY, (community, _from, frame, hub) => {
      if (frame.name !== undefined) {
        const name = nameIn(frame);
        if (!name) return 'Give the community a name.';
        community.name = name;
      }
      if (frame.channelRetentionDays !== undefined) {
        const days = Math.trunc(number(frame, 'channelRetentionDays') ?? 0);
        if (days > 0) community.channelRetentionDays = Math.min(days, MAX_RETENTION_DAYS);
        else delete community.channelRetentionDays;
      }
      if (frame.iconAccent !== undefined) community.iconAccent = text(frame, 'iconAccent');
      if (frame.invitesPaused !== undefined) community.invitesPaused = frame.invitesPaused === true;
      announce(community, hub);
      return undefined;
    }),
    'community-delete': request(0, (community, from, _frame, hub) => {
      if (community.ownerId !== from.account.id) return NOT_ALLOWED;
      communitiesIn(hub.world).delete(community.id);
      for (const { id } of community.channels) forgetThread(hub.world, `chan:${id}`);
      dismiss(community, [...community.members.keys()], hub);
      return undefined;
    }),
    'community-transfer-owner': change(0, (community, from, frame, hub) => {
      const userId = text(frame, 'userId');
      if (community.ownerId !== from.account.id || !community.members.has(userId)) return NOT_ALLOWED;
      community.ownerId = userId;
      announce(community, hub);
      return undefined;
    }),
    'community-leave': request(0, (community, from, _frame, hub) => {
      if (community.ownerId === from.account.id)
        return 'Hand the community over, or delete it, before you leave.';
      dismiss(community, [from.account.id], hub);
      return undefined;
    }),
    'community-remove-member': change(PERM.KICK, (community, from, frame, hub) => {
      const userId = text(frame, 'userId');
      if (!community.members.has(userId) || !outranks(community, from.account.id, userId)) return NOT_ALLOWED;
      const lockout = clampKickLockoutMs(number(frame, 'lockoutMs'));
      if (lockout) community.lockouts.set(userId, hub.world.now() + lockout);
      dismiss(community, [userId], hub);
      return undefined;
    }),
    'community-ban': change(PERM.BAN, (community, from, frame, hub) => {
      const userId = text(frame, 'userId');
      if (!hub.world.accounts.has(userId) || !outranks(community, from.account.id, userId))
        return NOT_ALLOWED;
      community.bans.set(userId, { userId, byUserId: from.account.id, at: hub.world.now() });
      if (community.members.has(userId)) dismiss(community, [userId], hub);
      sendBans(community, from);
      return undefined;
    }),
    'community-unban': change(PERM.BAN, (community, from, frame) => {
      community.bans.delete(text(frame, 'userId'));
      sendBans(community, from);
      return undefined;
    }),
    'community-bans-req': question(PERM.BAN, sendBans),
    'community-roster-req': question(0, (community, from, _frame, hub) => {
      const members = [...community.members].flatMap(([id, member]) => {
        const account = hub.world.accounts.get(id);
        return account ? [memberView(account, member, from.account)] : [];
      });
      from.send({ type: 'community-roster', communityId: community.id, members });
    }),
    'community-audit-req': question(PERM.VIEW_AUDIT_LOG, (community, from, frame) => {
      const [action, beforeId] = [text(frame, 'action'), text(frame, 'beforeId')];
      const listed = community.audit.filter((e) => !action || e.action === action);
      const start = beforeId ? listed.findIndex((e) => e.id === beforeId) + 1 : 0;
      from.send({
        type: 'community-audit',
        communityId: community.id,
        entries: listed.slice(start, start + AUDIT_PAGE),
        more: listed.length > start + AUDIT_PAGE,
        ...(action ? { action } : {}),
        ...(beforeId ? { beforeId } : {}),
      });
    }),
  },
  companionsOf: ({ id }, hub) => communitiesOf(id, hub).flatMap((c) => [...c.members.keys()]),
  welcome: (client, hub) => client.send(communityList(client, hub)),
};
