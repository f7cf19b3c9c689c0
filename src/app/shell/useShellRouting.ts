// What leads the person from one place in the shell to another, other than their own taps there.
import { useEffect } from 'react';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { useStore } from '../../state/hooks/useStore';
import { clearFriendsTap, friendsTapStore } from '../../state/stores/friendsTap';
import { openSecretThread } from '../../state/stores/openSecretThread';
import { useBackLayer } from '../../ui/overlays/backLayers';
import { timeScreens } from '../neighbours/time';
import type { RootServices } from '../useRootServices';
import {
  forgetFriendsAsked,
  openFriends,
  openTime,
  type ShellState,
  type ShellStep,
  selectTab,
  setSearch,
  settleCommunities,
  showCommunity,
} from './shellView';
import { useCommunityTaps } from './useCommunityTaps';
import type { OpenThread } from './useOpenThread';

export interface ShellRoutingOptions {
  readonly services: RootServices;
  readonly state: ShellState;
  readonly open: OpenThread;
  change(step: ShellStep): void;
}

export function useShellRouting({ services, state, open, change }: ShellRoutingOptions): void {
  const { gateway, go, places, deepLink, focusCommunityId, focusCommunity } = services;
  const threadOpen = Boolean(open.dm ?? open.group ?? open.channel);
  const { closeThread, closeProfile } = go;

  const friendsTapped = useStore(friendsTapStore);
  useEffect(() => {
    if (!friendsTapped) return;
    clearFriendsTap();
    change(openFriends('answer'));
    uncover(go);
  }, [friendsTapped, change, go]);
  useEffect(() => {
    if (threadOpen) change(forgetFriendsAsked);
  }, [threadOpen, change]);

  useCommunityTaps({
    gateway,
    tap: deepLink.communityTap,
    threadOpen,
    hasTimeScreens: timeScreens !== null,
    change,
    uncover: () => uncover(go),
  });

  useEffect(() => {
    if (!focusCommunityId) return;
    change(showCommunity(focusCommunityId));
    focusCommunity(null);
  }, [focusCommunityId, focusCommunity, change]);

  const communities = useGatewayValue(gateway, (g) => g.communities);
  const loaded = useGatewayValue(gateway, (g) => g.communitiesLoaded);
  useEffect(() => {
    if (loaded) change(settleCommunities(communities));
  }, [communities, loaded, change]);

  const canSearch = gateway.features.search === true;
  const { searchOpen } = state;
  useEffect(() => {
    if (!canSearch) change(setSearch(false));
  }, [canSearch, change]);
  useEffect(() => {
    if (!searchOpen) gateway.search.clearSearch();
  }, [searchOpen, gateway]);

  useBackLayer(places.profile !== null, 'profile', closeProfile);
  useBackLayer(open.secret !== undefined, 'secretThread', () => openSecretThread(null));
  useBackLayer(threadOpen, 'thread', closeThread);
  useBackLayer(state.time !== null, 'myTime', () => change(openTime(null)));
  useBackLayer(searchOpen, 'search', () => change(setSearch(false)));
  useBackLayer(state.tab !== 'messages', 'tab', () => change(selectTab('messages')));
}

/** Closes what lies over the tabs. */
function uncover({ closeThread, closeProfile }: RootServices['go']): void {
  closeThread();
  openSecretThread(null);
  closeProfile();
}
