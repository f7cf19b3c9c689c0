// The user who acts and the member concerned, with the rights and ranks that `timeAbility` compares.
import type { Community, CommunityMember } from '../../vocabulary/community/communities';
import {
  ALL_PERMS,
  computeMaxRank,
  grantableMask,
  type MyPerms,
  type PermMask,
} from '../../vocabulary/community/permissions';
import type { CalendarDay } from '../../vocabulary/dates/calendar';
import type { TimeActor, TimeSubject } from './timeAbility';

type Ranked = Pick<Community, 'ownerId' | 'roles'>;
type Member = Pick<CommunityMember, 'userId' | 'roleIds'>;

const rankOf = ({ ownerId, roles }: Ranked, { userId, roleIds }: Member): number =>
  computeMaxRank({ isOwner: userId === ownerId, roles, assignedRoleIds: new Set(roleIds) });

/** `member`: absent while the roster isn't loaded; then only the roles count that everybody holds. */
export const timeActorOf = (
  community: Ranked,
  userId: string,
  perms: MyPerms | undefined,
  member: Member | undefined,
): TimeActor => ({
  userId,
  perms: perms?.community ?? 0,
  maxRank: rankOf(community, member ?? { userId, roleIds: [] }),
  isOwner: userId === community.ownerId,
});

export const timeSubjectOf = (
  community: Ranked,
  member: Member,
  scheduleFrom: CalendarDay | null = null,
): TimeSubject => ({
  userId: member.userId,
  maxRank: rankOf(community, member),
  isOwner: member.userId === community.ownerId,
  scheduleFrom,
});

interface GrantScope {
  /** The rights that the viewer may hand out. */
  readonly grantable: PermMask;
  readonly canGrantAll: boolean;
  outranks(rank: number): boolean;
  outranksMember(member: Member): boolean;
}

/** Nobody outranks the owner, the owner included. */
export function grantScopeOf(
  community: Ranked,
  { isOwner, maxRank }: Pick<TimeActor, 'isOwner' | 'maxRank'>,
  perms: Pick<MyPerms, 'community' | 'authority'> | undefined,
): GrantScope {
  const grantable = grantableMask(perms?.authority ?? perms?.community, isOwner);
  const outranks = (rank: number) => maxRank > rank;
  return {
    grantable,
    canGrantAll: grantable === ALL_PERMS,
    outranks,
    outranksMember: (member) => outranks(rankOf(community, member)),
  };
}
