import { useStore } from '../../state/hooks/useStore';
import type { Session, SessionState } from './session';

/** What the screens of somebody signed out show and call. */
export interface AuthSession
  extends SessionState,
    Pick<Session, 'login' | 'signup' | 'requestVerify' | 'requestReset' | 'redeemLink' | 'setServerUrl'> {}

export function useAuthSession(session: Session): AuthSession {
  const { login, signup, requestVerify, requestReset, redeemLink, setServerUrl } = session;
  return {
    ...useStore(session),
    login,
    signup,
    requestVerify,
    requestReset,
    redeemLink,
    setServerUrl,
  };
}
