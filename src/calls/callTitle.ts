import type { GroupApi } from '../gateway/chats/groupSync';
import type { EventApi } from '../gateway/community/eventSync';
import type { CommunityApi } from '../gateway/community/sync';
import type { ChannelRef } from '../vocabulary/community/communities';
import { groupLabel } from '../vocabulary/people/names';

/** What a call is about; at most one of the members is set. */
export interface TitledCall {
  readonly voiceChannel: ChannelRef | null;
  readonly groupCall: { readonly groupId: string } | null;
  readonly eventCall: { readonly communityId: string; readonly eventId: string } | null;
  readonly withFriend: { readonly displayName: string } | null;
}

/** The part of the gateway that knows the names. */
export interface CallTitleSource {
  readonly selfId: string | null;
  readonly communities: Pick<CommunityApi, 'all'>;
  readonly groups: Pick<GroupApi, 'all'>;
  readonly events: Pick<EventApi, 'communityEvents'>;
}

const byId = <T extends { readonly id: string }>(list: readonly T[] | undefined, id: string) =>
  list?.find((one) => one.id === id);

export function callTitle(call: TitledCall, source: CallTitleSource): string | null {
  const { voiceChannel, groupCall, eventCall, withFriend } = call;
  const { communities, groups, events, selfId } = source;
  if (voiceChannel) {
    const channels = communities.all.get(voiceChannel.communityId)?.channels;
    return byId(channels, voiceChannel.channelId)?.name ?? 'Voice channel';
  }
  if (groupCall) {
    const group = groups.all.get(groupCall.groupId);
    return group ? groupLabel(group, selfId) : 'Group call';
  }
  if (eventCall) {
    const listed = events.communityEvents.get(eventCall.communityId);
    return byId(listed, eventCall.eventId)?.title ?? 'Event call';
  }
  return withFriend?.displayName ?? null;
}
