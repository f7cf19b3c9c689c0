import { secretHistoryText } from '../../../secretchat/texts/history';
import { showAlert } from '../../overlays/alert';
import { acceptOwnKeys } from '../ownKeys';
import type { SecretIdentity } from '../types';
import { secretErrorText } from '../useSecretAct';
import { SecretLimitsLine } from './SecretLimitsLine';

const { text, yes = '', no = '' } = secretHistoryText.alert('keys-changed');

interface KeysQuestionLineProps extends Pick<SecretIdentity, 'controller'> {
  /** Public key of the identity that the question is about. */
  readonly aikPub: string;
}

/** Asks whether the person changed their keys, in the threads whose messages wait for the answer. */
export function KeysQuestionLine({ controller, aikPub }: KeysQuestionLineProps) {
  const tell = (error: unknown) => showAlert(secretErrorText(error));
  return (
    <SecretLimitsLine
      text={text}
      actions={[
        { label: yes, onPress: () => void acceptOwnKeys(controller, aikPub).catch(tell) },
        { label: no, onPress: () => void controller.alerts.answerKeysChanged(false, aikPub).catch(tell) },
      ]}
    />
  );
}
