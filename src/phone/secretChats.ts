// The secret chats of this phone.
import type { Session } from '../account/session/session';
import type { Gateway } from '../gateway/gatewaySyncs';
import type { Subsystem } from '../gateway/subsystem';
import { whenIdle } from '../platform/idle';
import { secureStoreLasts } from '../platform/storage/secureStore';
import { holdSecretLink } from '../secretchat/heldLink';
import { createLazySecretChats } from '../secretchat/lazySecretChats';
import { createLimitsLines } from '../secretchat/limitsLines';
import { createLookedAt } from '../secretchat/lookedAt';
import type { SecretChatsParts } from './secretChatsEngine';

interface PhoneSecretChatsParts extends Omit<SecretChatsParts, 'limitsLines' | 'lookedAt'> {
  readonly session: Pick<Session, 'get' | 'takeArrival'>;
}

const engine = () => import('./secretChatsEngine');

export function createPhoneSecretChats(gateway: Gateway, parts: PhoneSecretChatsParts) {
  const { secureStore } = parts.hosts;
  const kept = { limitsLines: createLimitsLines(secureStore), lookedAt: createLookedAt(secureStore) };
  const fetch = async () => {
    // The list of conversations, for which the person waits, is rendered first.
    await whenIdle();
    return (await engine()).createSecretChatsEngine(gateway, { ...parts, ...kept });
  };
  let signedUpIn: ReturnType<typeof engine> | null = null;
  return {
    // Not offered where the secure store ends with the page: the chats would be lost with their keys.
    ...createLazySecretChats(secureStoreLasts ? fetch : null),
    /**
     * A new account can set up its secret chats without another device. For an existing one, a scanned sign-in code may
     * also link this phone to them.
     */
    restore() {
      const arrival = parts.session.takeArrival();
      if (arrival?.secretLink) holdSecretLink(arrival.secretLink);
      if (!arrival?.isNewAccount) return;
      signedUpIn = engine();
      void signedUpIn.then(({ vaultOn }) => vaultOn(secureStore).vault.noteSignUp(arrival.userId));
    },
    forget() {
      kept.limitsLines.clear();
      kept.lookedAt.clear();
      void signedUpIn?.then(({ vaultOn }) => vaultOn(secureStore).vault.forgetSignUps());
      signedUpIn = null;
    },
  } satisfies Subsystem;
}
