// The relationship between somebody and the signed-in person, and the content of a profile.
import type {
  PresenceStatus,
  ProfileTarget,
  RequestEntry,
  UserProfile,
} from '../../../vocabulary/people/people';
import { activeCustomStatus, customStatusLabel, presenceSubLabel } from '../../../vocabulary/people/presence';
import { plural } from '../../../vocabulary/plural';

export type ProfileRelationship = 'self' | 'friend' | 'incoming' | 'outgoing' | 'blocked' | 'none';

type Mutuals = NonNullable<UserProfile['mutuals']>;

export interface ProfileCard {
  readonly displayName: string;
  readonly username?: string;
  readonly avatarAccent?: string;
  readonly avatarUrl?: string;
  readonly status?: PresenceStatus;
  readonly mobile?: boolean;
  /** Shown below the name: presence, or why there is none. */
  readonly subLabel?: string;
  readonly presenceShown: boolean;
  /** In full; lists show only its beginning. Stays without a connection, as the buttons below would otherwise move. */
  readonly customStatus?: string;
  readonly bio?: string;
  readonly memberSince?: number;
  readonly mutualCount: number;
  readonly mutuals: Mutuals;
  readonly formerHandles: NonNullable<UserProfile['formerHandles']>;
}

/** Most pictures shown of friends in common. */
export const MAX_CHIPS = 5;

const NAMED_MUTUALS = 2;

export function profileTargetOf(person: ProfileTarget): ProfileTarget {
  const { userId, displayName, username, avatarAccent, avatarUrl } = person;
  const { status, mobile, lastSeen, customStatus } = person;
  return { userId, displayName, username, avatarAccent, avatarUrl, status, mobile, lastSeen, customStatus };
}

interface FriendLists {
  readonly friends: readonly RequestEntry[];
  readonly incoming: readonly RequestEntry[];
  readonly outgoing: readonly RequestEntry[];
  readonly blocked: readonly RequestEntry[];
}

export function profileRelationship(
  userId: string,
  selfId: string | null,
  { friends, incoming, outgoing, blocked }: FriendLists,
): ProfileRelationship {
  const among = (people: readonly RequestEntry[]) => people.some((person) => person.userId === userId);
  if (selfId && selfId === userId) return 'self';
  if (among(friends)) return 'friend';
  if (among(incoming)) return 'incoming';
  if (among(outgoing)) return 'outgoing';
  return among(blocked) ? 'blocked' : 'none';
}

/** Shown instead of a presence that the person may not see. */
const STANDING: Readonly<Partial<Record<ProfileRelationship, string>>> = {
  incoming: 'Sent you a friend request',
  outgoing: 'Friend request sent',
  blocked: 'Blocked',
};

interface ProfileCardInput {
  /** The server's record; absent until it arrives. */
  readonly profile?: UserProfile;
  readonly fallback: ProfileTarget;
  readonly relationship: ProfileRelationship;
  /** False while the connection is gone, which makes all presence unknown. */
  readonly presenceKnown?: boolean;
  readonly now: number;
}

export function resolveProfileCard(input: ProfileCardInput): ProfileCard {
  const { profile, fallback, relationship, presenceKnown = true, now } = input;
  const known = profile ?? fallback;
  // In one's own profile, all friends would count as friends in common.
  const inCommon = relationship === 'self' ? undefined : profile;
  const maySeePresence = relationship === 'self' || relationship === 'friend' || profile !== undefined;
  const status = maySeePresence ? (profile?.status ?? fallback.status) : undefined;
  const shown = presenceKnown ? status : undefined;
  const onPhone = known.mobile === true;
  let subLabel: string | undefined;
  if (shown) subLabel = presenceSubLabel(shown, profile?.lastSeen ?? fallback.lastSeen, onPhone, now);
  else if (!maySeePresence) subLabel = STANDING[relationship] ?? 'Not in your friends';
  return {
    displayName: profile?.displayName || fallback.displayName,
    username: profile?.username || fallback.username,
    avatarAccent: profile?.avatarAccent || fallback.avatarAccent,
    // No picture in the server's record means that it was removed, so `fallback` must not supply an older one.
    avatarUrl: known.avatarUrl || undefined,
    status: shown,
    mobile: (shown && onPhone) || undefined,
    subLabel,
    presenceShown: shown !== undefined,
    customStatus:
      (status && status !== 'offline' && customStatusLabel(activeCustomStatus(known.customStatus, now))) ||
      undefined,
    bio: profile?.bio || undefined,
    memberSince: profile?.createdAt,
    mutualCount: inCommon?.mutualCount ?? 0,
    mutuals: inCommon?.mutuals ?? [],
    formerHandles: profile?.formerHandles ?? [],
  };
}

function mutualNames(count: number, mutuals: Mutuals, limit = NAMED_MUTUALS): string {
  const names = mutuals.slice(0, limit).map(({ displayName }) => displayName);
  if (names.length === 0) return '';
  const more = count - names.length;
  return names.join(', ') + (more > 0 ? ` +${more}` : '');
}

export function mutualsCaption(count: number, mutuals: Mutuals, limit = NAMED_MUTUALS): string {
  if (count <= 0) return '';
  return [plural(count, 'mutual friend'), mutualNames(count, mutuals, limit)].filter(Boolean).join(' · ');
}
