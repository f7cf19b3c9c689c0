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

const inCommunity =
  (read: (communityId: string, id: string) => ParsedNotificationTag) =>
  (rest: string): ParsedNotificationTag | null => {
    const [communityId, id, more] = rest.split(':');
    return communityId && id && more === undefined ? read(communityId, id) : null;
  };

/** Parses what follows the colon, by the kind before it. */
const READERS = {
  dm: (userId) => ({ kind: 'dm', userId }),
  sdm: (userId) => ({ kind: 'sdm', userId }),
  group: (groupId) => ({ kind: 'group', groupId }),
  channel: inCommunity((communityId, channelId) => ({ kind: 'channel', communityId, channelId })),
  event: inCommunity((communityId, eventId) => ({ kind: 'event', communityId, eventId })),
  time: inCommunity((communityId, requestId) => ({ kind: 'time', communityId, requestId })),
  mytime: inCommunity((communityId) => ({ kind: 'mytime', communityId })),
} satisfies Record<string, (rest: string) => ParsedNotificationTag | null>;

/** A tag that the app writes itself. It must be of a kind that the app can read, or a tap on it would lead nowhere. */
export type KnownTag = 'friends' | `${keyof typeof READERS}:${string}`;

export const dmTag = (userId: string): KnownTag => `dm:${userId}`;
export const sdmTag = (userId: string): KnownTag => `sdm:${userId}`;
export const groupTag = (groupId: string): KnownTag => `group:${groupId}`;
export const channelTag = (communityId: string, channelId: string): KnownTag =>
  `channel:${communityId}:${channelId}`;
export const eventTag = (communityId: string, eventId: string): KnownTag => `event:${communityId}:${eventId}`;
/** One request for leave or other hours. */
export const timeTag = (communityId: string, requestId: string): KnownTag =>
  `time:${communityId}:${requestId}`;
/** The person's own time; `key` only keeps notices apart. */
export const myTimeTag = (communityId: string, key: string): KnownTag => `mytime:${communityId}:${key}`;

export function parseNotificationTag(text: string): ParsedNotificationTag | null {
  if (text === 'friends') return { kind: 'friends' };
  const colon = text.indexOf(':');
  const kind = text.slice(0, Math.max(colon, 0));
  const rest = text.slice(colon + 1);
  return rest && Object.hasOwn(READERS, kind) ? READERS[kind as keyof typeof READERS](rest) : null;
}

/** The tag that opens a conversation. */
export function chatTag(place: ChatPlace): KnownTag {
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
export function muteKeyOf(tag: NotificationTag): string | null {
  const about = parseNotificationTag(tag);
  switch (about?.kind) {
    case 'dm':
    case 'sdm':
      return about.userId;
    case 'group':
      return about.groupId;
    case 'channel':
      return about.channelId;
    case 'event':
      return about.communityId;
    default:
      return null;
  }
}
