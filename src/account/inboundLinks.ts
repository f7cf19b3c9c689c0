import type { Links } from '../platform/links';
import { createStore, patch } from '../state/store';
import { inviteCodeOf } from '../vocabulary/community/invites';
import { handleFromFriendLink } from '../vocabulary/people/friendLinks';
import { httpBase } from '../vocabulary/server';

interface PendingLinks {
  readonly pendingInviteCode: string | null;
  /** The server that the invite leads to. */
  readonly invitedTo: string;
  /** Name and number, such as Ann#1234. */
  readonly pendingFriendHandle: string | null;
}

const NOTHING: PendingLinks = { pendingInviteCode: null, invitedTo: '', pendingFriendHandle: null };

/**
 * The invite or friend link that opened the app or was tapped in it. It waits until somebody has signed in, and
 * goes when they sign out. When their session ends by itself, it waits for the same person.
 */
export function createInboundLinks(links: Links, serverUrl: () => string) {
  const store = createStore(NOTHING);
  const { get, subscribe } = store;
  const wait = (links: Partial<PendingLinks>) => patch(store, links);

  /** Opens an invite to the person's own server; false for any other address. */
  const openInvite = (address: string): boolean => {
    const invitedTo = serverUrl();
    const pendingInviteCode = inviteCodeOf(address, invitedTo);
    if (pendingInviteCode) wait({ pendingInviteCode, invitedTo });
    return pendingInviteCode !== null;
  };

  const open = (url: string) => {
    const pendingFriendHandle = openInvite(url) ? null : handleFromFriendLink(url);
    if (pendingFriendHandle) wait({ pendingFriendHandle });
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
    openInvite,
    /** To be called once the server's address is known: web links count only if they lead to that server. */
    start(): () => void {
      const stop = links.onUrl(open);
      const initial = links.initialUrl();
      if (initial) open(initial);
      // A link dealt with before a reload may still be in the page's history.
      if (get() === NOTHING) links.forgetInitialUrl();
      return stop;
    },
    /** To be called when somebody has signed in: on another server, the same code may lead elsewhere. */
    arrive(): void {
      if (get().pendingInviteCode !== null && httpBase(get().invitedTo) !== httpBase(serverUrl())) {
        clearPendingInvite();
      }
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
