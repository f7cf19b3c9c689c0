import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { useLatest } from '../../state/hooks/useLatest';
import { resetDraftsForAccount } from '../../state/stores/drafts';
import { secureTokenStore } from '../../state/stores/secureTokenStore';
import { armPersistedOutbox, clearPersistedOutbox } from '../outboxFiles';
import { authApi } from './authApi';
import { takeCarriedDrafts } from './carriedDrafts';
import { clearDeviceKey } from './deviceKey';
import { type AccountStores, Session, type SessionState } from './session';
import { SignUpNotes } from './signUpNotes';

export const signUpNotes = new SignUpNotes();

export interface SessionNeighbours extends Partial<AccountStores> {
  /** Ends what is being sent for another account. */
  readonly abortSendsForAccount?: (userId: string | null) => void;
}

type SessionActions = Pick<
  Session,
  | 'login'
  | 'signup'
  | 'requestVerify'
  | 'requestReset'
  | 'redeemLink'
  | 'logout'
  | 'setServerUrl'
  | 'onGatewayAuth'
  | 'getSessionToken'
  | 'storeRotatedToken'
>;

/** The functions stay the same for the life of the hook. */
export interface AuthSession extends SessionState, SessionActions {}

const NO_NEIGHBOURS: SessionNeighbours = {};

/** Called once, by the root screen; `neighbours` are taken as they are at the first call. */
export function useAuthSession(neighbours: SessionNeighbours = NO_NEIGHBOURS): AuthSession {
  const [session] = useState(
    () =>
      new Session({
        tokenStore: secureTokenStore,
        auth: authApi,
        signUpNotes,
        armPersistedOutbox,
        clearPersistedOutbox,
        clearDeviceKey,
        stores: neighbours,
      }),
  );
  const state = useSyncExternalStore(session.subscribe, () => session.state);
  const userId = state.self?.id ?? null;
  const latest = useLatest(neighbours);

  useEffect(() => session.start(), [session]);

  // After the old account's screens have gone, since they put away their drafts as they go.
  useEffect(() => {
    latest.current.abortSendsForAccount?.(userId);
    resetDraftsForAccount(userId);
    if (userId) void takeCarriedDrafts();
  }, [latest, userId]);

  return useMemo(
    () => ({
      ...state,
      login: session.login,
      signup: session.signup,
      requestVerify: session.requestVerify,
      requestReset: session.requestReset,
      redeemLink: session.redeemLink,
      logout: session.logout,
      setServerUrl: session.setServerUrl,
      onGatewayAuth: session.onGatewayAuth,
      getSessionToken: session.getSessionToken,
      storeRotatedToken: session.storeRotatedToken,
    }),
    [session, state],
  );
}
