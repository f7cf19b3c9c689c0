import type { Phone } from '../phone/phone';
import { CANCEL, showAlert } from '../ui/overlays/alert';
import { signOutWithSecrets } from '../ui/secret/signOutQuestion';
import { SIGN_OUT } from '../ui/settings/devices/deviceTexts';
import { ONLY_COPIES_LOST } from '../vocabulary/files/mediaTexts';
import { plural } from '../vocabulary/plural';

/** The number of messages that the server doesn't have yet. */
const countUnsent = ({ dms, groups, communities, secretDms }: Phone['gateway']): number =>
  [dms, groups, communities]
    .flatMap(({ unsent }) => [...unsent.values()].flat())
    .filter(({ sentId }) => sentId === undefined).length +
  (secretDms.state?.pending.filter(({ text }) => text !== '').length ?? 0);

/** Whether an edit in a secret chat, or a permission to forward from it, is still unsent. */
const holdsSecretChange = ({ secretDms: { state, controller } }: Phone['gateway']): boolean =>
  !!controller?.editing.edits.length || !!state?.pending.some(({ text }) => text === '');

/** What signing out would delete for good, in sentences for the person. */
async function losses({
  gateway,
  media: { store, sends },
  holdsDrafts,
  holdsPendingChanges,
}: Phone): Promise<string[]> {
  const lost: string[] = [];
  const unsent = countUnsent(gateway);
  if (unsent) {
    lost.push(`${plural(unsent, 'message hasn’t', 'messages haven’t')} been sent and will be lost.`);
  }
  if (await holdsDrafts()) lost.push('What you were still writing will be lost.');
  const unrevoked = gateway.ai.aiRevoking.size;
  if (unrevoked) {
    lost.push(
      `${plural(unrevoked, 'AI token')} you revoked will keep working, as the server hasn’t heard of it yet.`,
    );
  }
  if ((await holdsPendingChanges()) || holdsSecretChange(gateway)) {
    lost.push('What you did without a connection hasn’t reached the server and will be lost.');
  }
  if (sends.isBusy()) lost.push('What is still being uploaded won’t be sent.');
  if (await store.holdsOnlyCopies()) lost.push(ONLY_COPIES_LOST);
  const { own, received } = store.stats();
  if (own.count + received.count + store.receivedFiles.stats().count > 0) {
    lost.push('Pictures and files that the server no longer has may be lost.');
  }
  return lost;
}

function signOut({ gateway, signOut }: Phone): Promise<void> {
  const { secretIdentity: secret, secretDms } = gateway;
  return signOutWithSecrets(secret.controller && secret, secretDms.state, signOut);
}

/** Closes the last question, so that pressing twice asks only once. */
let takeBackLast = () => {};

/** Asks first, since signing in again takes the password, and some data can't be brought back. */
export async function askSignOut(phone: Phone): Promise<void> {
  const { title, body, confirm } = SIGN_OUT;
  const lost = await losses(phone);
  takeBackLast();
  takeBackLast = showAlert(title, [body, ...lost].join(' '), [
    CANCEL,
    {
      text: confirm,
      style: 'destructive',
      onPress: () => void signOut(phone),
    },
  ]);
}
