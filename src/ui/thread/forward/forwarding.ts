// Where a message can be forwarded to, and the texts of one that was forwarded.

import type { ForwardRecord } from '../../../vocabulary/chat/messages';
import type { ChatPlace, ConversationRef } from '../../../vocabulary/chat/places';
import type { Community } from '../../../vocabulary/community/communities';
import { hasPerm, PERM, resolveMask } from '../../../vocabulary/community/permissions';
import type { Attachment } from '../../../vocabulary/files/media';
import { groupLabel, memberCountLabel } from '../../../vocabulary/people/names';
import type { Friend, Group } from '../../../vocabulary/people/people';
import { plural } from '../../../vocabulary/plural';
import { fold } from '../../../vocabulary/text';

/** A message that is being forwarded. */
export interface ForwardSubject {
  readonly ref: ConversationRef;
  readonly messageId: string;
  readonly body: string;
  readonly authorName: string;
  readonly attachments: readonly Attachment[];
  readonly senderId: string;
  /** Attachments that an earlier forward had already lost. */
  readonly priorDropped: number;
  /** The message leaves a secret chat as plain text, without a trace of where it comes from. */
  readonly plain?: boolean;
  /** Why the message may not be forwarded any more; null while it may. */
  readonly refusal?: () => string | null;
}

export interface ForwardDestination {
  readonly place: ChatPlace;
  readonly name: string;
  /** A group's size, or a channel's community. */
  readonly subtitle?: string;
  readonly avatarUrl?: string;
  readonly avatarAccent?: string;
}

interface ForwardPlaces {
  readonly friends: readonly Friend[];
  readonly groups: Iterable<Group>;
  readonly communities: Iterable<Community>;
  readonly selfId: string | null | undefined;
}

/** Friends, then groups, then the channels in which the person may post. */
export function buildForwardDestinations({
  friends,
  groups,
  communities,
  selfId,
}: ForwardPlaces): ForwardDestination[] {
  return [
    ...friends.map(
      ({ userId, displayName: name, avatarUrl, avatarAccent }) =>
        ({ place: { kind: 'dm', id: userId }, name, avatarUrl, avatarAccent }) as const,
    ),
    ...Array.from(
      groups,
      (group) =>
        ({
          place: { kind: 'group', id: group.id },
          name: groupLabel(group, selfId),
          subtitle: memberCountLabel(group.members.length),
        }) as const,
    ),
    ...Array.from(communities, ({ id: communityId, name: subtitle, channels, myPerms }) =>
      channels
        .filter(({ id, kind }) => kind === 'text' && hasPerm(resolveMask(myPerms, id), PERM.VIEW | PERM.POST))
        .map(({ id, name }) => ({ place: { kind: 'channel', id, communityId }, name, subtitle }) as const),
    ).flat(),
  ];
}

export function filterForwardDestinations(
  destinations: readonly ForwardDestination[],
  query: string,
): readonly ForwardDestination[] {
  const wanted = fold(query.trim());
  if (!wanted) return destinations;
  return destinations.filter(({ name, subtitle = '' }) =>
    [name, subtitle].some((text) => fold(text).includes(wanted)),
  );
}

export const FORWARD_LABEL = 'Forwarded from';

export function forwardSourceWord(kind: string): string {
  switch (kind) {
    case 'dm':
      return 'a direct message';
    case 'group':
      return 'the group';
    case 'channel':
      return 'the channel';
    default:
      return 'a conversation';
  }
}

export const forwardSourceChipText = ({
  sourceKind,
  sourceName,
}: Pick<ForwardRecord, 'sourceKind' | 'sourceName'>): string =>
  sourceName ?? (sourceKind === 'group' ? 'unnamed' : 'unknown');

export const droppedAttachmentsLabel = (n: number): string => `${plural(n, 'attachment')} not forwarded`;
