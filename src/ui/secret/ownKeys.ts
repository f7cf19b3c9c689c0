import { keysInQuestion } from '../../secretchat/sync/syncState';
import { secretKeysChangedYesText } from '../../secretchat/texts/dialogs';
import { secretHistoryText } from '../../secretchat/texts/history';
import { secretPaneText } from '../../secretchat/texts/pane';
import { freshMessage } from './outcomes';
import { ask, askYes } from './questions';
import type { SecretIdentity } from './types';
import type { SecretMessage } from './useSecretAct';

const { text, yes = '', no = '' } = secretHistoryText.alert('keys-changed');

/**
 * Confirms, after a question, that the person made these keys themselves, so that this device may send messages under
 * them.
 */
export async function acceptOwnKeys(controller: SecretIdentity['controller'], aikPub: string): Promise<void> {
  const { message, detail, ok } = secretKeysChangedYesText();
  if (await askYes(message, detail, ok)) await controller.alerts.answerKeysChanged(true, aikPub);
}

/**
 * Starts the secret chats fresh. If another device has changed the keys, the person first says whether that was them:
 * after the fresh start, nobody could read what they wrote under keys that are still in question.
 */
export async function startFresh({ state, controller }: SecretIdentity): Promise<SecretMessage | null> {
  const aikPub = keysInQuestion(state.vault);
  if (aikPub) {
    const wasMe = await ask<boolean | null>(text, secretPaneText.reset.keysFirst, [
      { text: 'Cancel', style: 'cancel', answer: null },
      { text: no, answer: false },
      { text: yes, answer: true },
    ]);
    if (wasMe === null) return null;
    await controller.alerts.answerKeysChanged(wasMe, aikPub);
  }
  return freshMessage(await controller.ownDevices.startFresh(), controller.get());
}
