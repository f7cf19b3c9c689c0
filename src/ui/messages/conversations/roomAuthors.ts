// Names and pictures of the people and bots in a group or channel.
import type { CommunityBot } from '../../../vocabulary/community/communities';
import { senderTag, unresolvedAuthor } from '../../../vocabulary/people/names';
import type { GroupMember, ProfileTarget } from '../../../vocabulary/people/people';
import { typingPrincipal } from '../../../vocabulary/people/presence';
import type { MentionCandidate, ThreadAuthor } from '../../thread/threadAuthors';

const FACE = ['userId', 'displayName', 'discriminator', 'avatarUrl', 'avatarAccent'] as const;

/** What a thread shows of a member: exactly the fields that `sameFaces` compares. */
type Face = Pick<GroupMember, (typeof FACE)[number]>;

interface RoomPeople {
  readonly members: readonly Face[];
  readonly bots: readonly CommunityBot[];
  readonly selfUserId: string;
  /** Friends keep their names here after they have left. */
  readonly friendOf?: (userId: string) => (ProfileTarget & { readonly discriminator?: string }) | undefined;
}

export interface RoomAuthors {
  /** For the sender of a message, with picture and profile. */
  readonly senderAuthor: (userId: string, fromKind?: 'bot') => ThreadAuthor;
  /** For names within a text, where the person is called "You". */
  readonly resolveAuthor: (userId: string, fromKind?: 'bot') => ThreadAuthor;
  /** `typing` is keyed as in the frames. Blocked people are left out. */
  readonly typingNames: (
    typing: ReadonlyMap<string, boolean>,
    blockedIds: ReadonlySet<string>,
  ) => readonly string[];
}

const STRANGER = 'Someone';

export function roomAuthors({ members, bots, selfUserId, friendOf }: RoomPeople): RoomAuthors {
  const botById = new Map(bots.map((bot) => [bot.botId, bot]));
  const memberById = new Map(members.map((member) => [member.userId, member]));
  const nameOfMember = (userId: string) => memberById.get(userId)?.displayName;

  function senderAuthor(userId: string, fromKind?: 'bot'): ThreadAuthor {
    const bot = botById.get(userId);
    if (bot) {
      const { name, avatarUrl, avatarAccent } = bot;
      return { name, isBot: true, avatarUrl, avatarAccent };
    }
    const profile = memberById.get(userId) ?? friendOf?.(userId);
    if (!profile?.displayName) return unresolvedAuthor(fromKind, STRANGER);
    const { displayName: name, discriminator, avatarUrl, avatarAccent } = profile;
    return { name, isBot: false, discriminator, avatarUrl, avatarAccent, profile };
  }

  function resolveAuthor(userId: string, fromKind?: 'bot'): ThreadAuthor {
    if (userId === selfUserId) return { name: 'You', isBot: false };
    const { name, isBot, nameSaysBot } = senderAuthor(userId, fromKind);
    return { name, isBot, nameSaysBot };
  }

  return {
    senderAuthor,
    resolveAuthor,
    typingNames: (typing, blockedIds) =>
      [...typing]
        .filter(([key, isTyping]) => isTyping && key !== selfUserId && !blockedIds.has(key))
        .map(([key]) => typingPrincipal(key, nameOfMember, (botId) => botById.get(botId)?.name)),
  };
}

/** Who can be mentioned: other members who aren't blocked, then the bots that hear the conversation. */
export function mentionCandidates(
  { members, bots, selfUserId }: RoomPeople,
  blockedIds: ReadonlySet<string>,
): readonly MentionCandidate[] {
  const others = members.filter(({ userId }) => userId !== selfUserId && !blockedIds.has(userId));
  const bearers = new Map<string, number>();
  for (const { displayName } of others) {
    const name = displayName.toLowerCase();
    bearers.set(name, (bearers.get(name) ?? 0) + 1);
  }
  return [
    ...others.map(({ userId, displayName: name, discriminator, avatarAccent, avatarUrl }) => ({
      userId,
      name,
      tag: bearers.get(name.toLowerCase()) === 1 ? undefined : senderTag(discriminator),
      avatarAccent,
      avatarUrl,
    })),
    ...bots.map(({ botId: userId, name, avatarAccent, avatarUrl }) => ({
      userId,
      name,
      avatarAccent,
      avatarUrl,
      kind: 'bot' as const,
    })),
  ];
}

/** Whether both lists show the same people with the same names and pictures; presence and the like may differ. */
export const sameFaces = (a: readonly GroupMember[], b: readonly GroupMember[]): boolean =>
  a === b ||
  (a.length === b.length &&
    a.every((member, i) => member === b[i] || FACE.every((field) => member[field] === b[i]?.[field])));
