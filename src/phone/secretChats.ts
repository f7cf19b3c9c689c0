// The secret chats as this phone has them.
import type { Session } from '../account/session/session';
import type { Gateway } from '../gateway/gatewaySyncs';
import type { Subsystem } from '../gateway/subsystem';
import { secureStoreLasts } from '../platform/secureStore';
import { holdSecretLink } from '../secretchat/heldLink';
import { createLateSecretChats } from '../secretchat/lateSecretChats';
import { clearSecretLimitsLines } from '../secretchat/limitsLines';
import type { SecretChatsParts } from './secretChatsEngine';

interface PhoneSecretChatsParts extends SecretChatsParts {
  readonly session: Pick<Session, 'get' | 'takeArrival'>;
}

const engine = () => import('./secretChatsEngine');

export function createPhoneSecretChats(gateway: Gateway, parts: PhoneSecretChatsParts) {
  const fetch = async () => (await engine()).createSecretChatsEngine(gateway, parts);
  let signedUpIn: ReturnType<typeof engine> | null = null;
  return {
    // Keys that end with the page would take the chats along.
    ...createLateSecretChats(secureStoreLasts ? fetch : null),
    /** Whoever has just signed up here needs no other device's word, and a scanned link may bring it along. */
    restore() {
      const arrival = parts.session.takeArrival();
      if (arrival?.secretLink) holdSecretLink(arrival.secretLink);
      if (!arrival?.isNewAccount) return;
      signedUpIn = engine();
      void signedUpIn.then((code) => code.noteSecretSignUp(arrival.userId));
    },
    forget() {
      clearSecretLimitsLines();
      void signedUpIn?.then((code) => code.forgetSecretSignUps());
      signedUpIn = null;
    },
  } satisfies Subsystem;
}
