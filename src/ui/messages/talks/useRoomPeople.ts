import { useCallback, useMemo, useState } from 'react';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { useLatest } from '../../../state/hooks/useLatest';
import type { ChatMessage } from '../../../vocabulary/chat/messages';
import { seenByMembers } from '../../../vocabulary/chat/seenBy';
import type { CommunityBot } from '../../../vocabulary/community/communities';
import type { GroupMember, ProfileTarget } from '../../../vocabulary/people/people';
import type { ThreadScreenProps } from '../../thread/threadTypes';
import { mentionCandidates, roomAuthors, sameFaces } from './roomAuthors';

interface RoomPeopleInput {
  readonly members: readonly GroupMember[];
  readonly bots?: readonly CommunityBot[];
  /** Those of the bots that a message here can mention. */
  readonly hearingBots?: readonly CommunityBot[];
  readonly selfUserId: string;
  readonly typing: ReadonlyMap<string, boolean> | undefined;
  /** How far each has read. */
  readonly reads: ReadonlyMap<string, number> | undefined;
  readonly newest: ChatMessage | undefined;
  /** The thread shows older history. */
  readonly parked: boolean;
  readonly onOpenProfile: (profile: ProfileTarget) => void;
}

type RoomPeopleProps = Required<
  Pick<
    ThreadScreenProps,
    | 'senderAuthor'
    | 'resolveAuthor'
    | 'mentionCandidates'
    | 'typingNames'
    | 'seenBy'
    | 'blockedIds'
    | 'onOpenProfile'
  >
>;

const NO_BOTS: readonly CommunityBot[] = [];
const NOBODY: readonly never[] = [];

/** The people of a group or channel as its thread shows them. Who comes online there draws no message again. */
export function useRoomPeople(gateway: MobileGateway, input: RoomPeopleInput): RoomPeopleProps {
  const { bots = NO_BOTS, hearingBots = NO_BOTS, selfUserId, typing, reads, newest, parked } = input;
  const [members, setMembers] = useState(input.members);
  if (!sameFaces(members, input.members)) setMembers(input.members);

  const authors = useMemo(() => roomAuthors({ members, bots, selfUserId }), [members, bots, selfUserId]);
  const candidates = useMemo(
    () => mentionCandidates({ members, bots: hearingBots, selfUserId }),
    [members, hearingBots, selfUserId],
  );
  const typingNames = useMemo(() => {
    const names = typing ? authors.typingNames(typing) : NOBODY;
    return names.length > 0 ? names : NOBODY;
  }, [typing, authors]);
  const seenBy = useMemo(
    () => seenByMembers(newest, members, reads, selfUserId, parked),
    [newest, members, reads, selfUserId, parked],
  );
  // As one text, since the list comes anew with each change among the friends.
  const blocked = useGatewayValue(gateway, (g) => g.blocked.map(({ userId }) => userId).join('\n'));
  const blockedIds = useMemo(() => new Set(blocked.split('\n')), [blocked]);

  // The profile opens with what is known of the person by then.
  const latest = useLatest(input);
  const onOpenProfile = useCallback(
    (profile: ProfileTarget) => {
      const { members: now, onOpenProfile: open } = latest.current;
      open(now.find(({ userId }) => userId === profile.userId) ?? profile);
    },
    [latest],
  );
  return {
    senderAuthor: authors.senderAuthor,
    resolveAuthor: authors.resolveAuthor,
    mentionCandidates: candidates,
    typingNames,
    seenBy,
    blockedIds,
    onOpenProfile,
  };
}
