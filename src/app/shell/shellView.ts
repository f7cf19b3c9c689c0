// What the main shell shows. Every step is a function from the state before to the state after.
import type { CommunityTapTarget } from '../../account/notices/useNotificationDeepLink';
import type { Community } from '../../vocabulary/community/communities';
import type { CallPlace } from '../neighbours/calls';
import type { ShellTab } from './TabBar';

/** A screen of a company's time module. */
export interface TimePlace {
  readonly communityId: string;
  readonly view: 'home' | 'approvals';
  readonly focusRequestId?: string;
  /** The decision to prepare on that request; the person still confirms it. */
  readonly focusIntent?: 'approve' | 'decline';
  /** Names the tap that led here, so that a second one on the same request prepares its decision anew. */
  readonly tapSeq?: number;
}

export interface EventsSheetFocus {
  readonly communityId: string;
  readonly focusEventId: string | null;
}

export interface ShellState {
  readonly tab: ShellTab;
  /** Null for the oldest. */
  readonly homeCommunityId: string | null;
  readonly searchOpen: boolean;
  readonly time: TimePlace | null;
  readonly events: EventsSheetFocus | null;
  /** What the Friends tab was asked to open with; each asking has its own number. */
  readonly friendsAsked: { readonly to: 'answer' | 'add'; readonly count: number } | null;
  readonly taps: number;
}

export type ShellStep = (state: ShellState) => ShellState;

/** Where the person was before the shell was taken down, as long as it is the same person. */
export const startShell = (place: CallPlace | null, userId: string | null): ShellState => {
  const kept = userId !== null && place?.userId === userId ? place : null;
  return {
    tab: kept?.tab ?? 'messages',
    homeCommunityId: kept?.homeCommunityId ?? null,
    searchOpen: false,
    time: null,
    events: null,
    friendsAsked: null,
    taps: 0,
  };
};

export const selectTab =
  (tab: ShellTab): ShellStep =>
  (state) => ({ ...state, tab, friendsAsked: tab === 'friends' ? state.friendsAsked : null });

export const selectCommunity =
  (homeCommunityId: string): ShellStep =>
  (state) => ({ ...state, homeCommunityId });

export const showCommunity =
  (communityId: string): ShellStep =>
  (state) =>
    selectTab('home')({ ...state, homeCommunityId: communityId, searchOpen: false, time: null });

export const setSearch =
  (searchOpen: boolean): ShellStep =>
  (state) =>
    state.searchOpen === searchOpen ? state : { ...state, searchOpen };

export const openTime =
  (time: TimePlace | null): ShellStep =>
  (state) => ({ ...state, time });

export const openEvents =
  (events: EventsSheetFocus | null): ShellStep =>
  (state) => ({ ...state, events });

/** Shows the requests that wait for an answer, or the way to add somebody. */
export const openFriends =
  (to: 'answer' | 'add'): ShellStep =>
  (state) => ({
    ...state,
    tab: 'friends',
    friendsAsked: { to, count: (state.friendsAsked?.count ?? 0) + 1 },
    searchOpen: false,
    time: null,
    events: null,
  });

export const forgetFriendsAsked: ShellStep = (state) =>
  state.friendsAsked === null ? state : { ...state, friendsAsked: null };

/** Follows a tapped notification about somebody's time; `mayDecide` for those who approve requests there. */
export const followTimeTap =
  (target: Exclude<CommunityTapTarget, { kind: 'event' }>, mayDecide: boolean): ShellStep =>
  (state) => {
    const taps = state.taps + 1;
    const { communityId } = target;
    const time: TimePlace =
      target.kind === 'time' && mayDecide
        ? {
            communityId,
            view: 'approvals',
            focusRequestId: target.requestId,
            ...(target.intent && { focusIntent: target.intent }),
            tapSeq: taps,
          }
        : { communityId, view: 'home', tapSeq: taps };
    return { ...state, taps, time };
  };

/** Lets go of communities that the account no longer has. */
export const settleCommunities =
  (held: { has(communityId: string): boolean }): ShellStep =>
  (state) => {
    const gone = (communityId: string | undefined | null) => !!communityId && !held.has(communityId);
    const { homeCommunityId, time, events } = state;
    if (![homeCommunityId, time?.communityId, events?.communityId].some(gone)) return state;
    return {
      ...state,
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
