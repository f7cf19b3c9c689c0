import type { MobileGateway } from '../../phone/mobileGateway';
import { secureStoreLasts } from '../../platform/storage/secureStore';

/**
 * The secret threads by friend; undefined while secret chats are off. The server lists them before their code has
 * loaded: rows that came only then would move the other conversations under the finger.
 */
export function secretThreadsOf({ secretIdentity, secretDms, conversations, features }: MobileGateway) {
  const isOn = secretIdentity.state?.enabled ?? (secureStoreLasts && features.secretChats === true);
  return isOn ? (secretDms.state?.threads ?? conversations.secretThreads) : undefined;
}
