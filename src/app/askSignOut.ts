import { CANCEL, showAlert } from '../ui/overlays/alert';

/** Signing out is asked about, since it takes a password to come back. */
export const askSignOut = (signOut: () => Promise<void>): void =>
  showAlert('Sign out of Rozerivu on this phone?', 'To get back in, you’ll need your email and password.', [
    CANCEL,
    { text: 'Sign out', style: 'destructive', onPress: () => void signOut() },
  ]);
