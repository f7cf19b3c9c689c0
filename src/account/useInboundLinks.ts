import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { links } from '../platform/links';
import { useLatest } from '../state/hooks/useLatest';
import { inviteCodeOf, setInviteHandler } from '../state/stores/inviteLinks';
import { handleFromFriendLink } from '../vocabulary/people/friendLinks';
import type { SessionPhase } from './session/session';

export interface InboundLinks {
  readonly pendingInviteCode: string | null;
  clearPendingInvite(): void;
  /** A handle in written form. */
  readonly pendingFriendHandle: string | null;
  clearPendingFriend(): void;
  readonly linkPending: boolean;
}

/**
 * The invite or friend link that opened the app or was tapped in it. It waits until somebody has signed in, and
 * goes when they sign out.
 */
export function useInboundLinks(phase: SessionPhase): InboundLinks {
  const [pendingInviteCode, setInvite] = useState<string | null>(null);
  const [pendingFriendHandle, setFriend] = useState<string | null>(null);
  const clearPendingInvite = useCallback(() => {
    setInvite(null);
    // A reload would ask about it again.
    links.forgetInitialUrl();
  }, []);
  const clearPendingFriend = useCallback(() => setFriend(null), []);

  const latestPhase = useLatest(phase);
  /** A web link can't be judged before the person's server is known. */
  const early = useRef<string[]>([]);
  const readInitial = useRef(false);

  const open = useCallback(
    (url: string) => {
      if (latestPhase.current === 'checking') {
        early.current.push(url);
        return;
      }
      const code = inviteCodeOf(url);
      const handle = code ? undefined : handleFromFriendLink(url);
      if (code) setInvite(code);
      else if (handle) setFriend(handle);
    },
    [latestPhase],
  );

  useEffect(() => {
    setInviteHandler(setInvite);
    const stop = links.onUrl(open);
    const initial = readInitial.current ? null : links.initialUrl();
    readInitial.current = true;
    if (initial) open(initial);
    return () => {
      stop();
      setInviteHandler(null);
    };
  }, [open]);

  const lastPhase = useRef(phase);
  useEffect(() => {
    if (phase !== 'checking') early.current.splice(0).forEach(open);
    if (lastPhase.current === 'signed-in' && phase === 'signed-out') {
      clearPendingInvite();
      clearPendingFriend();
    }
    lastPhase.current = phase;
  }, [phase, open, clearPendingInvite, clearPendingFriend]);

  return useMemo(
    () => ({
      pendingInviteCode,
      clearPendingInvite,
      pendingFriendHandle,
      clearPendingFriend,
      linkPending: pendingInviteCode !== null || pendingFriendHandle !== null,
    }),
    [pendingInviteCode, clearPendingInvite, pendingFriendHandle, clearPendingFriend],
  );
}
