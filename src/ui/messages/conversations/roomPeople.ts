import type { Chat } from '../../../gateway/chats/chat';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { derived } from '../../../state/live';
import { seenByMembers } from '../../../vocabulary/chat/seenBy';
import type { CommunityBot } from '../../../vocabulary/community/communities';
import type { GroupMember, ProfileTarget } from '../../../vocabulary/people/people';
import type { ConversationPeople } from '../../thread/conversation';
import { mentionCandidates, type RoomAuthors, roomAuthors, sameFaces } from './roomAuthors';

/** Sources of the people in a group or channel. Each function returns the current value. */
interface Room {
  readonly selfUserId: string;
  readonly gateway: MobileGateway;
  readonly chat: Chat;
  members(): readonly GroupMember[];
  bots?(): readonly CommunityBot[] | undefined;
  /** The bots that can be mentioned here. */
  hearingBots?(): readonly CommunityBot[] | undefined;
  openProfile(profile: ProfileTarget): void;
}

const NO_BOTS: readonly CommunityBot[] = [];
const NOBODY: readonly never[] = [];

/**
 * The people of a group or channel, as its thread shows them. A change of presence doesn't render any message again.
 */
export function roomPeople(room: Room) {
  const { selfUserId, chat } = room;
  const { history } = chat;
  let faces: readonly GroupMember[] = NOBODY;
  const facesOf = derived((now: readonly GroupMember[]) => {
    if (!sameFaces(faces, now)) faces = now;
    return faces;
  });
  const members = () => facesOf(room.members());
  const blockedIds = () => room.gateway.people.blockedIds;

  const friendOf = (id: string) => room.gateway.people.friends.find(({ userId }) => userId === id);
  const authorsOf = derived((people: readonly GroupMember[], bots: readonly CommunityBot[]) =>
    roomAuthors({ members: people, bots, selfUserId, friendOf }),
  );
  const authors = () => authorsOf(members(), room.bots?.() ?? NO_BOTS);
  const candidatesOf = derived(
    (people: readonly GroupMember[], bots: readonly CommunityBot[], blocked: ReadonlySet<string>) =>
      mentionCandidates({ members: people, bots, selfUserId }, blocked),
  );
  const typingOf = derived(
    (typing: ReadonlyMap<string, boolean>, { typingNames }: RoomAuthors, blocked: ReadonlySet<string>) => {
      const names = typingNames(typing, blocked);
      return names.length > 0 ? names : NOBODY;
    },
  );
  const readersOf = derived(seenByMembers<GroupMember>);

  const people: ConversationPeople = {
    get senderAuthor() {
      return authors().senderAuthor;
    },
    get resolveAuthor() {
      return authors().resolveAuthor;
    },
    // The `profile` of a message may be older than the list of members.
    openProfile: (profile) =>
      room.openProfile(room.members().find(({ userId }) => userId === profile.userId) ?? profile),
    get blockedIds() {
      return blockedIds();
    },
    get typingNames() {
      const { typing } = chat;
      return typing ? typingOf(typing, authors(), blockedIds()) : NOBODY;
    },
    get seenBy() {
      return readersOf(history.messages.at(-1), members(), chat.reads, selfUserId, history.hasMoreNewer);
    },
    get seenByAt() {
      return people.seenBy.length > 0 ? history.messages.at(-1)?.id : undefined;
    },
  };
  const mentionable = () => candidatesOf(members(), room.hearingBots?.() ?? NO_BOTS, blockedIds());
  return { people, mentionable };
}
