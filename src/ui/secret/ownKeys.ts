import { secretKeysChangedYesText } from '../../secretchat/texts/dialogs';
import { askYes } from './questions';
import type { SecretIdentity } from './types';

/**
 * Confirms, after a question, that the person made these keys themselves, so that this device may send messages under
 * them.
 */
export async function acceptOwnKeys(controller: SecretIdentity['controller'], aikPub: string): Promise<void> {
  const { message, detail, ok } = secretKeysChangedYesText();
  if (await askYes(message, detail, ok)) await controller.alerts.answerKeysChanged(true, aikPub);
}
