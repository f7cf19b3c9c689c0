import { useMemo } from 'react';
import type { CommunityMember } from '../../vocabulary/community/communities';
import type { Friend, Group, GroupMember, SelfUser } from '../../vocabulary/people/people';

type Face = Pick<GroupMember, 'displayName' | 'avatarUrl' | 'avatarAccent'>;
type Person = Face & Pick<GroupMember, 'userId'>;

/** Where a person's picture and colour are looked up. */
export interface PeerAvatarSources {
  readonly self?: (Face & Pick<SelfUser, 'id'>) | null;
  readonly friends: readonly Person[];
  readonly groups: ReadonlyMap<string, { readonly members: readonly Person[] }>;
  readonly communityRosters: ReadonlyMap<string, ReadonlyMap<string, Face>>;
}

export interface PeerAvatar {
  /** The colour is hashed from this. */
  readonly seed: string;
  readonly accent?: string;
  readonly avatarUrl?: string;
  readonly name?: string;
}

function findFace(userId: string, sources: PeerAvatarSources): Face | undefined {
  if (sources.self?.id === userId) return sources.self;
  const friend = sources.friends.find((f) => f.userId === userId);
  if (friend) return friend;
  for (const group of sources.groups.values()) {
    const member = group.members.find((m) => m.userId === userId);
    if (member) return member;
  }
  for (const roster of sources.communityRosters.values()) {
    const member = roster.get(userId);
    if (member) return member;
  }
  return undefined;
}

export function peerAvatar(
  userId: string | null | undefined,
  fallbackSeed: string,
  sources: PeerAvatarSources,
): PeerAvatar {
  if (!userId) return { seed: fallbackSeed };
  const face = findFace(userId, sources);
  if (!face) return { seed: userId };
  return {
    seed: userId,
    accent: face.avatarAccent,
    ...(face.avatarUrl && { avatarUrl: face.avatarUrl }),
    ...(face.displayName && { name: face.displayName }),
  };
}

/** Returns the same object until one of the four sources changes. */
export function usePeerAvatarSources(
  self: SelfUser | null | undefined,
  {
    friends,
    groups,
    communityRosters,
  }: {
    readonly friends: readonly Friend[];
    readonly groups: ReadonlyMap<string, Group>;
    readonly communityRosters: ReadonlyMap<string, ReadonlyMap<string, CommunityMember>>;
  },
): PeerAvatarSources {
  return useMemo(
    () => ({ self, friends, groups, communityRosters }),
    [self, friends, groups, communityRosters],
  );
}
