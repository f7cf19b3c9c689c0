import type { Phone } from '../phone/phone';
import { CANCEL, showAlert } from '../ui/overlays/alert';

/** Signing out is asked about, since it takes a password to come back, and some things never come back. */
export async function askSignOut({ signOut, media }: Pick<Phone, 'signOut' | 'media'>): Promise<void> {
  const losesMedia = await media.store.holdsOnlyCopies();
  showAlert(
    'Sign out of Rozerivu on this phone?',
    `To get back in, you’ll need your email and password.${
      losesMedia ? ' What you sent as Direct-only and hasn’t arrived yet will be lost.' : ''
    }`,
    [CANCEL, { text: 'Sign out', style: 'destructive', onPress: () => void signOut() }],
  );
}
