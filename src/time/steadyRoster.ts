import type { Roster } from '../gateway/community/rosters';
import type { CommunityMember } from '../vocabulary/community/communities';

const isSame = (a: CommunityMember, b: CommunityMember | undefined) =>
  a === b ||
  (a.displayName === b?.displayName &&
    a.roleIds === b.roleIds &&
    a.position === b.position &&
    a.avatarUrl === b.avatarUrl &&
    a.avatarAccent === b.avatarAccent);

/**
 * Returns the previous roster while only people's presence has changed: in a large company that happens all the time,
 * and nothing about working time depends on it.
 */
export function createSteadyRoster(): (roster: Roster | undefined) => Roster | undefined {
  let seen: Roster | undefined;
  let steady: Roster | undefined;
  return (roster) => {
    if (roster === seen) return steady;
    seen = roster;
    const held = steady;
    const isSteady =
      roster !== undefined &&
      held?.size === roster.size &&
      [...roster.values()].every((member) => isSame(member, held.get(member.userId)));
    if (!isSteady) steady = roster;
    return steady;
  };
}
