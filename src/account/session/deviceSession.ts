import { secureStore } from '../../platform/storage/secureStore';
import { secureTokenStore } from '../../state/stores/secureTokenStore';
import { authApi } from './authApi';
import { Session } from './session';
import { SignUpNotes } from './signUpNotes';

/** The one session of this device, and all that the sign-in form needs. */
export const deviceSession = new Session({
  tokenStore: secureTokenStore,
  auth: authApi,
  signUpNotes: new SignUpNotes(secureStore),
});
