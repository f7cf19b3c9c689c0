import type { Links } from '../platform/links';
import { createStore, patch } from '../state/store';
import { inviteCodeOf } from '../vocabulary/community/invites';
import { handleFromFriendLink } from '../vocabulary/people/friendLinks';

interface PendingLinks {
  readonly pendingInviteCode: string | null;
  /** Name and number, such as Ann#1234. */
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
    // Otherwise a reload would open the invite again.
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
    /** Opens an invite to the person's own server; false for any other address. */
    openInvite(address: string): boolean {
      const pendingInviteCode = inviteCodeOf(address, serverUrl());
      if (pendingInviteCode) wait({ pendingInviteCode });
      return pendingInviteCode !== null;
    },
    /** To be called once the server's address is known: web links count only if they lead to that server. */
    start(): () => void {
      const stop = links.onUrl(open);
      const initial = links.initialUrl();
      if (initial) open(initial);
      // A link dealt with before a reload may still be in the page's history.
      if (get() === NOTHING) links.forgetInitialUrl();
      return stop;
    },
    /** To be called when the session ends by itself: the links then wait for the same person. */
    setAside(): void {
      setAside = get();
    },
    /** To be called when nobody is signed in any more: drops the links, unless they were set aside. */
    leave(): void {
      if (get() === setAside) return;
      clearPendingInvite();
      clearPendingFriend();
    },
    /** To be called when somebody else may sign in: drops what was set aside, but no link opened since. */
    forgetSetAside(): void {
      const { pendingInviteCode, pendingFriendHandle } = get();
      if (pendingInviteCode === setAside.pendingInviteCode) clearPendingInvite();
      if (pendingFriendHandle === setAside.pendingFriendHandle) clearPendingFriend();
      setAside = NOTHING;
    },
  };
}

export type InboundLinks = ReturnType<typeof createInboundLinks>;
