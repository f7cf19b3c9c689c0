import type { Links } from '../platform/links';
import { createStore, patch } from '../state/store';
import { inviteCodeOf } from '../vocabulary/community/invites';
import { handleFromFriendLink } from '../vocabulary/people/friendLinks';

interface PendingLinks {
  readonly pendingInviteCode: string | null;
  /** A handle in written form. */
  readonly pendingFriendHandle: string | null;
}

const NOTHING: PendingLinks = { pendingInviteCode: null, pendingFriendHandle: null };

/**
 * The invite or friend link that opened the app or was tapped in it. It waits until somebody has signed in, and
 * goes when they sign out. When their session ends by itself, it waits for the same person.
 */
export function createInboundLinks(links: Links, serverUrl: () => string) {
  const store = createStore(NOTHING);
  const { get, subscribe } = store;
  const wait = (links: Partial<PendingLinks>) => patch(store, links);

  const open = (url: string) => {
    const pendingInviteCode = inviteCodeOf(url, serverUrl());
    const pendingFriendHandle = pendingInviteCode ? null : handleFromFriendLink(url);
    if (pendingInviteCode) wait({ pendingInviteCode });
    else if (pendingFriendHandle) wait({ pendingFriendHandle });
  };

  const clearPendingInvite = () => {
    wait({ pendingInviteCode: null });
    // A reload would ask about it again.
    links.forgetInitialUrl();
  };
  const clearPendingFriend = () => wait({ pendingFriendHandle: null });

  let setAside = NOTHING;

  return {
    get,
    subscribe,
    clearPendingInvite,
    clearPendingFriend,
    isWaiting: () => get().pendingInviteCode !== null || get().pendingFriendHandle !== null,
    /** Takes an invite to the person's server in; false for any other address. */
    openInvite(address: string): boolean {
      const pendingInviteCode = inviteCodeOf(address, serverUrl());
      if (pendingInviteCode) wait({ pendingInviteCode });
      return pendingInviteCode !== null;
    },
    /** To be called once the person's server is known, by which a web link is judged. */
    start(): () => void {
      const stop = links.onUrl(open);
      const initial = links.initialUrl();
      if (initial) open(initial);
      // One that was dealt with before a reload may still lie in the page's history.
      if (get() === NOTHING) links.forgetInitialUrl();
      return stop;
    },
    /** The session has ended by itself. */
    setAside(): void {
      setAside = get();
    },
    /** Nobody is signed in any more. */
    leave(): void {
      if (get() === setAside) return;
      clearPendingInvite();
      clearPendingFriend();
    },
    /** Somebody else may come. What was opened since is for them. */
    forgetSetAside(): void {
      const { pendingInviteCode, pendingFriendHandle } = get();
      if (pendingInviteCode === setAside.pendingInviteCode) clearPendingInvite();
      if (pendingFriendHandle === setAside.pendingFriendHandle) clearPendingFriend();
      setAside = NOTHING;
    },
  };
}

export type InboundLinks = ReturnType<typeof createInboundLinks>;
