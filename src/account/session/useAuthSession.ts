import { useStore } from '../../state/hooks/useStore';
import type { Session, SessionState } from './session';

/** What the screens for signing in and up show and call. */
export interface AuthSession
  extends SessionState,
    Pick<
      Session,
      'login' | 'leaveSignIn' | 'signup' | 'requestVerify' | 'requestReset' | 'redeemLink' | 'setServerUrl'
    > {}

export function useAuthSession(session: Session): AuthSession {
  const { login, leaveSignIn, signup, requestVerify, requestReset, redeemLink, setServerUrl } = session;
  return {
    ...useStore(session),
    login,
    leaveSignIn,
    signup,
    requestVerify,
    requestReset,
    redeemLink,
    setServerUrl,
  };
}
