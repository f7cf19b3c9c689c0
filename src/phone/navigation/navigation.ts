import { createStore, type Readable } from '../../state/store';
import type { MobileGateway } from '../mobileGateway';
import { AT_START, type Step, setSearch, settleCommunities, type Whereabouts } from './whereabouts';

export interface Navigation extends Readable<Whereabouts> {
  /** `go(openThread(…))`, `go(closeThread)` and so on. */
  go(step: Step): void;
}

export function createNavigation(): Navigation {
  const { get, set, subscribe } = createStore(AT_START);
  return { get, subscribe, go: (step) => set(step(get())) };
}

type Known = Pick<MobileGateway, 'communities' | 'communitiesLoaded' | 'features' | 'search' | 'subscribe'>;

/** Leads the person away from what the account no longer has. */
export const keepToAccount = ({ go }: Navigation, gateway: Known): (() => void) =>
  gateway.subscribe(() => {
    if (gateway.communitiesLoaded) go(settleCommunities(gateway.communities));
    if (gateway.features.search !== true) go(setSearch(false));
  });

/** The next search starts without the hits of the last one. */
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
