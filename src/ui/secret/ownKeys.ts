import { secretKeysChangedYesText } from '../../secretchat/texts/dialogs';
import { askYes } from './questions';
import type { SecretIdentity } from './types';

/** The person made these keys after all, and this device may write under them. */
export async function acceptOwnKeys(controller: SecretIdentity['controller'], aikPub: string): Promise<void> {
  const { message, detail, ok } = secretKeysChangedYesText();
  if (await askYes(message, detail, ok)) await controller.alerts.answerKeysChanged(true, aikPub);
}
