import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { CommunityRole } from '../../src/vocabulary/community/communities';
import { ALL_PERMS, grantableMask, PERM, type PermMask } from '../../src/vocabulary/community/permissions';
import {
  MAX_POSITION_DEPARTMENT_LEN,
  MAX_POSITION_TITLE_LEN,
  MAX_ROLE_NAME_LEN,
  MAX_ROLES_PER_COMMUNITY,
} from '../../src/vocabulary/limits';
import type { Concern } from '../concern';
import { number, text, texts } from '../fields';
import type { Hub } from '../hub';
import { newId } from '../ids';
import { announce, change, memberNews, NOT_ALLOWED, tellMembers } from './communityFrames';
import { type CommunityRecord, outranks, rankOf, rightsOf } from './communityRecords';

/** Whether this member may hand out all these rights. */
export const mayGrant = (community: CommunityRecord, userId: string, mask: PermMask): boolean =>
  (mask & ~grantableMask(rightsOf(community, userId), community.ownerId === userId)) === 0;

const mayTouch = (community: CommunityRecord, userId: string, role: CommunityRole): boolean =>
  role.rank < rankOf(community, userId);

/** The role as a frame changes it; what the frame leaves out stays. */
function edited(role: CommunityRole, frame: Frame): CommunityRole {
  const name = text(frame, 'name').trim().slice(0, MAX_ROLE_NAME_LEN);
  const color = text(frame, 'color');
  return {
    ...role,
    ...(name ? { name } : {}),
    ...(color ? { color } : {}),
    rank: role.managed ? role.rank : Math.max(1, Math.trunc(number(frame, 'rank') ?? role.rank)),
    permissions: (number(frame, 'permissions') ?? role.permissions) & ALL_PERMS,
  };
}

const tellRole = (community: CommunityRecord, role: CommunityRole, hub: Hub): void =>
  tellMembers(community, { type: 'community-role-upsert', communityId: community.id, role }, hub);

function tellMember(community: CommunityRecord, userId: string, hub: Hub): void {
  const account = hub.world.accounts.get(userId);
  const member = community.members.get(userId);
  if (!account || !member) return;
  tellMembers(community, memberNews(community, account, member, hub), hub);
}

export const roles: Concern = {
  frames: {
    'community-role-create': change(PERM.MANAGE_ROLES, (community, from, frame, hub) => {
      const me = from.account.id;
      const role = edited({ id: newId(), name: 'New role', rank: 1, permissions: 0 }, frame);
      if (community.roles.length >= MAX_ROLES_PER_COMMUNITY)
        return 'This community has as many roles as it can hold.';
      if (!mayTouch(community, me, role) || !mayGrant(community, me, role.permissions)) return NOT_ALLOWED;
      community.roles.push(role);
      tellRole(community, role, hub);
      return undefined;
    }),
    'community-role-update': change(PERM.MANAGE_ROLES, (community, from, frame, hub) => {
      const me = from.account.id;
      const at = community.roles.findIndex((r) => r.id === text(frame, 'roleId'));
      const role = community.roles[at];
      if (!role) return 'That role is gone.';
      const next = edited(role, frame);
      const allowed = [role, next].every((r) => mayTouch(community, me, r));
      if (!allowed || !mayGrant(community, me, next.permissions & ~role.permissions)) return NOT_ALLOWED;
      community.roles[at] = next;
      tellRole(community, next, hub);
      announce(community, hub);
      return undefined;
    }),
    'community-role-delete': change(PERM.MANAGE_ROLES, (community, from, frame, hub) => {
      const roleId = text(frame, 'roleId');
      const role = community.roles.find((r) => r.id === roleId);
      if (!role || role.managed || !mayTouch(community, from.account.id, role)) return NOT_ALLOWED;
      community.roles = community.roles.filter((r) => r !== role);
      for (const member of community.members.values()) {
        member.roleIds = member.roleIds.filter((id) => id !== roleId);
      }
      for (const channel of community.channels) {
        channel.overrides = channel.overrides.filter((o) => o.roleId !== roleId);
      }
      tellMembers(community, { type: 'community-role-removed', communityId: community.id, roleId }, hub);
      announce(community, hub);
      return undefined;
    }),
    'community-roles-reorder': change(PERM.MANAGE_ROLES, (community, from, frame, hub) => {
      // The frame lists the most senior role first.
      const ranks = new Map(texts(frame, 'orderedRoleIds').map((id, i, ids) => [id, ids.length - i]));
      const next = community.roles.map((role) =>
        role.managed ? role : { ...role, rank: ranks.get(role.id) ?? role.rank },
      );
      const moved = next.filter((role, i) => role.rank !== community.roles[i]?.rank);
      const olds = community.roles.filter((role) => moved.some((r) => r.id === role.id));
      if (![...moved, ...olds].every((r) => mayTouch(community, from.account.id, r))) return NOT_ALLOWED;
      community.roles = next;
      announce(community, hub);
      return undefined;
    }),
    'community-member-roles': change(PERM.MANAGE_ROLES, (community, from, frame, hub) => {
      const userId = text(frame, 'userId');
      const member = community.members.get(userId);
      const [add, remove] = [texts(frame, 'add'), texts(frame, 'remove')];
      const touched = community.roles.filter((r) => add.includes(r.id) || remove.includes(r.id));
      const allowed = touched.every((r) => !r.managed && mayTouch(community, from.account.id, r));
      if (!member || !allowed) return NOT_ALLOWED;
      const held = new Set([...member.roleIds, ...add]);
      member.roleIds = community.roles.map((r) => r.id).filter((id) => held.has(id) && !remove.includes(id));
      tellMember(community, userId, hub);
      announce(community, hub, [userId]);
      return undefined;
    }),
    'community-member-position-set': change(PERM.MANAGE_ORG, (community, from, frame, hub) => {
      const userId = text(frame, 'userId');
      const member = community.members.get(userId);
      const mine = userId === from.account.id;
      if (!member || community.kind !== 'company') return NOT_ALLOWED;
      if (!mine && !outranks(community, from.account.id, userId)) return NOT_ALLOWED;
      const title = text(frame, 'title').slice(0, MAX_POSITION_TITLE_LEN);
      const department = text(frame, 'department').slice(0, MAX_POSITION_DEPARTMENT_LEN);
      const managerId = text(frame, 'managerId');
      member.position = {
        ...(title ? { title } : {}),
        ...(department ? { department } : {}),
        ...(community.members.has(managerId) ? { managerId } : {}),
      };
      tellMember(community, userId, hub);
      return undefined;
    }),
  },
};
