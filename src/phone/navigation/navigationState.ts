// Where in the app the person is. Every step is a function from the state before to the state after.
import {
  channelTag,
  dmTag,
  groupTag,
  type NotificationTag,
  type ParsedNotificationTag,
  sdmTag,
} from '../../account/notifications/notificationTags';
import type { TimePlace } from '../../time/timeTaps';
import type { Community } from '../../vocabulary/community/communities';
import type { ProfileTarget } from '../../vocabulary/people/people';

export type ShellTab = 'home' | 'messages' | 'friends' | 'you';

/** A conversation as notifications name it. */
type ConversationPlace = Extract<
  ParsedNotificationTag,
  { readonly kind: 'dm' | 'sdm' | 'group' | 'channel' }
>;

export interface EventsSheetFocus {
  readonly communityId: string;
  readonly focusEventId: string | null;
}

export interface NavigationState {
  readonly tab: ShellTab;
  /** Null stands for the oldest community. */
  readonly homeCommunityId: string | null;
  readonly searchOpen: boolean;
  /** A screen about a company's time, over the tabs and the search. */
  readonly time: TimePlace | null;
  /** What the Friends tab should open with; `count` tells repeated requests apart. */
  readonly friendsAsked: { readonly to: 'answer' | 'add'; readonly count: number } | null;
  /** The conversation over the tabs. */
  readonly thread: ConversationPlace | null;
  /** Rises with each request to show the newest messages of `thread`, which may be open further up already. */
  readonly newsAsked: number;
  /** The profile that is shown over the conversation. */
  readonly profile: ProfileTarget | null;
  readonly events: EventsSheetFocus | null;
  /** The person wants to join a community. */
  readonly joining: boolean;
}

export type Step = (now: NavigationState) => NavigationState;

export const AT_START: NavigationState = {
  tab: 'messages',
  homeCommunityId: null,
  searchOpen: false,
  time: null,
  friendsAsked: null,
  thread: null,
  newsAsked: 0,
  profile: null,
  events: null,
  joining: false,
};

/** The tag of notifications about the open conversation. */
export function threadTag({ thread }: NavigationState): NotificationTag | null {
  switch (thread?.kind) {
    case 'dm':
      return dmTag(thread.userId);
    case 'sdm':
      return sdmTag(thread.userId);
    case 'group':
      return groupTag(thread.groupId);
    case 'channel':
      return channelTag(thread.communityId, thread.channelId);
    case undefined:
      return null;
  }
}

export const selectTab =
  (tab: ShellTab): Step =>
  (now) => ({ ...now, tab, friendsAsked: tab === 'friends' ? now.friendsAsked : null });

export const selectCommunity =
  (homeCommunityId: string): Step =>
  (now) => ({ ...now, homeCommunityId });

/** Selects a community on the tabs, which may be covered by something else. */
export const showCommunity =
  (communityId: string): Step =>
  (now) =>
    selectTab('home')({ ...now, homeCommunityId: communityId, searchOpen: false });

/** Shows a community, and closes whatever covers the tabs. */
export const openCommunity =
  (communityId: string): Step =>
  (now) => ({ ...showCommunity(communityId)(now), time: null, thread: null, profile: null });

export const openTime =
  (time: TimePlace): Step =>
  (now) => ({ ...now, time, thread: null, profile: null });

/** To be called when the person decides a request: that the one of the notification is gone is no news then. */
export const settleTimeTap: Step = (now) => {
  if (!now.time?.focusRequestId) return now;
  const { focusRequestId, focusIntent, ...time } = now.time;
  return { ...now, time };
};

export const closeTime: Step = (now) => (now.time ? { ...now, time: null } : now);

export const setSearch =
  (searchOpen: boolean): Step =>
  (now) =>
    now.searchOpen === searchOpen ? now : { ...now, searchOpen };

/** Opens a conversation in place of any other. */
export const openThread =
  (thread: ConversationPlace): Step =>
  (now) => ({ ...now, thread, profile: null, friendsAsked: null });

/** Opens a conversation and shows its newest messages. */
export const openNews =
  (thread: ConversationPlace): Step =>
  (now) => ({ ...openThread(thread)(now), newsAsked: now.newsAsked + 1 });

export const closeThread: Step = (now) => (now.thread ? { ...now, thread: null } : now);

/** Closes a conversation that is gone, and the search, whose field would receive what the person is typing. */
export const dropThread: Step = (now) => ({ ...now, thread: null, searchOpen: false });

export const openProfile =
  (profile: ProfileTarget): Step =>
  (now) => ({ ...now, profile });

export const closeProfile: Step = (now) => (now.profile ? { ...now, profile: null } : now);

/** Closes the profile and conversation of a person who was removed or blocked, so that no notice says it is gone. */
export const partFrom =
  (userId: string): Step =>
  (now) => {
    const { thread } = now;
    const isTheirs = thread !== null && 'userId' in thread && thread.userId === userId;
    return closeProfile(isTheirs ? closeThread(now) : now);
  };

export const openEvents =
  (events: EventsSheetFocus | null): Step =>
  (now) => ({ ...now, events });

export const setJoining =
  (joining: boolean): Step =>
  (now) => ({ ...now, joining });

/** Opens the Friends tab with the requests that wait for an answer, or with the way to add somebody. */
export const openFriends =
  (to: 'answer' | 'add'): Step =>
  (now) => ({
    ...AT_START,
    tab: 'friends',
    homeCommunityId: now.homeCommunityId,
    friendsAsked: { to, count: (now.friendsAsked?.count ?? 0) + 1 },
  });

/** Closes the screens of communities that the account no longer has. */
export const settleCommunities =
  (held: { has(communityId: string): boolean }): Step =>
  (now) => {
    const gone = (communityId: string | undefined | null) => !!communityId && !held.has(communityId);
    const { homeCommunityId, time, events } = now;
    if (![homeCommunityId, time?.communityId, events?.communityId].some(gone)) return now;
    return {
      ...now,
      homeCommunityId: gone(homeCommunityId) ? null : homeCommunityId,
      time: gone(time?.communityId) ? null : time,
      events: gone(events?.communityId) ? null : events,
    };
  };

/** Oldest first. */
export const orderCommunities = (communities: Iterable<Community>): readonly Community[] =>
  [...communities].sort((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0));

export const homeCommunity = (ordered: readonly Community[], id: string | null): Community | undefined =>
  ordered.find((community) => community.id === id) ?? ordered[0];
