// A notification tag says what a notification is about. It is also the notification's id, so that a newer one
// about the same thing takes its place. Servers write tags too.
import type { ChatPlace } from '../../vocabulary/chat/places';

/** "friends", or a kind, a colon and one or two ids. */
export type NotificationTag = string;

export type ParsedNotificationTag =
  | { readonly kind: 'friends' }
  | { readonly kind: 'dm' | 'sdm'; readonly userId: string }
  | { readonly kind: 'group'; readonly groupId: string }
  | { readonly kind: 'channel'; readonly communityId: string; readonly channelId: string }
  | { readonly kind: 'event'; readonly communityId: string; readonly eventId: string }
  | { readonly kind: 'time'; readonly communityId: string; readonly requestId: string }
  | { readonly kind: 'mytime'; readonly communityId: string };

export const dmTag = (userId: string): NotificationTag => `dm:${userId}`;
/** Leads to the conversation, and stands beside what was written there. */
export const missedCallTag = (userId: string): NotificationTag => `missed:${userId}`;
export const sdmTag = (userId: string): NotificationTag => `sdm:${userId}`;
export const groupTag = (groupId: string): NotificationTag => `group:${groupId}`;
export const channelTag = (communityId: string, channelId: string): NotificationTag =>
  `channel:${communityId}:${channelId}`;
export const eventTag = (communityId: string, eventId: string): NotificationTag =>
  `event:${communityId}:${eventId}`;
/** One request for leave or other hours. */
export const timeTag = (communityId: string, requestId: string): NotificationTag =>
  `time:${communityId}:${requestId}`;
/** The person's own time; `key` only keeps notices apart. */
export const myTimeTag = (communityId: string, key: string): NotificationTag =>
  `mytime:${communityId}:${key}`;

export function parseNotificationTag(text: string): ParsedNotificationTag | null {
  if (text === 'friends') return { kind: 'friends' };
  const colon = text.indexOf(':');
  const kind = text.slice(0, Math.max(colon, 0));
  const rest = text.slice(colon + 1);
  if (!rest) return null;
  if (kind === 'dm' || kind === 'sdm') return { kind, userId: rest };
  if (kind === 'missed') return { kind: 'dm', userId: rest };
  if (kind === 'group') return { kind, groupId: rest };
  const [communityId, id, more] = rest.split(':');
  if (!communityId || !id || more !== undefined) return null;
  switch (kind) {
    case 'channel':
      return { kind, communityId, channelId: id };
    case 'event':
      return { kind, communityId, eventId: id };
    case 'time':
      return { kind, communityId, requestId: id };
    case 'mytime':
      return { kind, communityId };
    default:
      return null;
  }
}

/** What opens a conversation. */
export function chatTag(place: ChatPlace): NotificationTag {
  switch (place.kind) {
    case 'dm':
      return dmTag(place.id);
    case 'group':
      return groupTag(place.id);
    case 'channel':
      return channelTag(place.communityId, place.id);
  }
}

/** The id whose mute silences the notification; null for those that are never muted. */
export function muteKeyOf(tag: ParsedNotificationTag): string | null {
  switch (tag.kind) {
    case 'dm':
    case 'sdm':
      return tag.userId;
    case 'group':
      return tag.groupId;
    case 'channel':
      return tag.channelId;
    case 'event':
      return tag.communityId;
    default:
      return null;
  }
}
