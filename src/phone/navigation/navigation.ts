import type { Cancel, Clock } from '../../platform/clock';
import { createListeners } from '../../platform/listeners';
import { createStore, type Readable } from '../../state/store';
import { subscribeToAll } from '../../state/subscribeToAll';
import { CHANNEL_GONE } from '../../vocabulary/community/communities';
import type { MobileGateway } from '../mobileGateway';
import {
  AT_START,
  closeThread,
  dropThread,
  type NavigationState,
  type Step,
  setSearch,
  settleCommunities,
} from './navigationState';

export interface Navigation extends Readable<NavigationState> {
  /** Takes a step, such as `go(openThread(…))` or `go(closeThread)`. */
  go(step: Step): void;
  /** Takes a step from outside the screens, such as a tapped notification: whatever covers them closes first. */
  lead(step: Step): void;
  /** Calls the listener before each `lead`. */
  onLead(listener: () => void): () => void;
}

export function createNavigation(): Navigation {
  const { get, set, subscribe } = createStore(AT_START);
  const leads = createListeners<void>();
  const go = (step: Step) => set(step(get()));
  return {
    get,
    subscribe,
    go,
    lead(step) {
      leads.call();
      go(step);
    },
    onLead: leads.add,
  };
}

type Known = Pick<MobileGateway, 'communities' | 'features' | 'search' | 'subscribe'>;

/** Closes screens of communities and features that the account no longer has. */
export const keepToAccount = ({ go }: Navigation, gateway: Known): (() => void) =>
  gateway.subscribe(() => {
    if (gateway.communities.isLoaded) go(settleCommunities(gateway.communities.all));
    if (gateway.features.search !== true) go(setSearch(false));
  });

type Lists = Pick<MobileGateway, 'people' | 'groups' | 'communities' | 'authed' | 'subscribe'>;

type Place = NonNullable<NavigationState['thread']>;

const friendAt = (place: Place, { people }: Lists) =>
  'userId' in place ? people.friends.find(({ userId }) => userId === place.userId) : undefined;

function isHeld(place: Place, lists: Lists): boolean {
  const { groups, communities } = lists;
  switch (place.kind) {
    case 'dm':
    case 'sdm':
      return friendAt(place, lists) !== undefined;
    case 'group':
      return groups.all.has(place.groupId);
    case 'channel':
      return (
        communities.all.get(place.communityId)?.channels.some(({ id }) => id === place.channelId) ?? false
      );
  }
}

/** The notice for a person whose open conversation was taken away by others; `tellOfLostCommunities` has its own. */
function goneText(place: Place, friendName: string, { communities }: Lists): string | null {
  switch (place.kind) {
    case 'dm':
    case 'sdm':
      return `You're no longer friends with ${friendName}.`;
    case 'group':
      return "You're no longer in this group.";
    case 'channel':
      return communities.all.has(place.communityId) ? CHANNEL_GONE : null;
  }
}

/** How long an unknown conversation may take to be loaded, once there is a connection. */
const THREAD_WAIT_MS = 10_000;

/**
 * Closes the open conversation for good when it has disappeared or never appears; one that came later would open over
 * whatever the person does by then. A conversation that has disappeared was taken away by others, so the person is
 * told.
 */
export function leaveGoneThread(
  navigation: Navigation,
  lists: Lists,
  clock: Clock,
  tell: (text: string) => void,
): () => void {
  let seen: NavigationState['thread'] = null;
  let friendName = '';
  let awaited: NavigationState['thread'] = null;
  let stopWaiting: Cancel = () => {};
  const stopLooking = subscribeToAll(
    navigation,
    lists,
  )(() => {
    const { thread } = navigation.get();
    if (thread && isHeld(thread, lists)) {
      seen = thread;
      friendName = friendAt(thread, lists)?.displayName ?? '';
    } else if (thread && thread === seen) {
      navigation.go(dropThread);
      const text = goneText(thread, friendName, lists);
      if (text) tell(text);
    } else if (thread && thread !== awaited && lists.authed) {
      awaited = thread;
      stopWaiting();
      stopWaiting = clock.setTimer(THREAD_WAIT_MS, () => {
        awaited = null;
        const isMissing = navigation.get().thread === thread && !isHeld(thread, lists);
        if (isMissing && lists.authed) navigation.go(closeThread);
      });
    }
  });
  return () => {
    stopLooking();
    stopWaiting();
  };
}

/** Tells the person that they are no longer in a community. Another one may be on the screen by then. */
export function tellOfLostCommunities(lists: Lists, tell: (text: string) => void): () => void {
  let known = lists.communities.all;
  return lists.subscribe(() => {
    const { all, isLoaded } = lists.communities;
    const lost = [...known.values()].filter(({ id }) => !all.has(id)).map(({ name }) => name);
    known = all;
    // In one notice, as each replaces the one before.
    if (lost.length > 0 && isLoaded && lists.authed) tell(`You're no longer in ${lost.join(' or ')}.`);
  });
}

/** Drops the hits of a search when it is closed, so that the next one starts empty. */
export function clearClosedSearch(navigation: Navigation, { search }: Pick<Known, 'search'>): () => void {
  let wasOpen = navigation.get().searchOpen;
  return navigation.subscribe(() => {
    const { searchOpen } = navigation.get();
    if (wasOpen && !searchOpen) search.clearSearch();
    wasOpen = searchOpen;
  });
}

export function onThreadOpened({ get, subscribe }: Navigation, opened: () => void): () => void {
  let last = get().thread;
  return subscribe(() => {
    const { thread } = get();
    if (thread && thread !== last) opened();
    last = thread;
  });
}
