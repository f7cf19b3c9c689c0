import type { Phone } from '../phone/phone';
import { CANCEL, showAlert } from '../ui/overlays/alert';

/** What goes with the account, and exists nowhere else. */
async function losses({ store, sends }: Pick<Phone['media'], 'store' | 'sends'>): Promise<string[]> {
  const lost: string[] = [];
  if (sends.isBusy.get()) lost.push('What is still being uploaded won’t be sent.');
  if (await store.holdsOnlyCopies()) {
    lost.push(
      'What you sent as Direct only is kept on this phone alone, and is lost if it hasn’t arrived yet.',
    );
  }
  return lost;
}

/** Signing out is asked about, since it takes a password to come back, and some things don't. */
export async function askSignOut({ signOut, media }: Pick<Phone, 'signOut' | 'media'>): Promise<void> {
  const texts = ['To get back in, you’ll need your email and password.', ...(await losses(media))];
  showAlert('Sign out of Rozerivu on this phone?', texts.join(' '), [
    CANCEL,
    { text: 'Sign out', style: 'destructive', onPress: () => void signOut() },
  ]);
}
