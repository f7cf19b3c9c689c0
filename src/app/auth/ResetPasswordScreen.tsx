import { useState } from 'react';
import type { EmailRequestOutcome } from '../../account/session/authApi';
import { EMAIL_REQUEST_TEXT } from '../../account/session/authTexts';
import type { AuthSession } from '../../account/session/useAuthSession';
import { useBackLayer } from '../../ui/overlays/backLayers';
import { Text } from '../../ui/Text';
import { MAX_EMAIL_LEN } from '../../vocabulary/limits';
import { CentredColumn } from '../CentredColumn';
import { AuthField, AuthHeading, AuthMessage, AuthPrimaryButton, AuthTextButton, authText } from './widgets';

interface ResetPasswordScreenProps extends Pick<AuthSession, 'requestReset'> {
  initialEmail: string;
  /** Called with the address as it was typed. */
  onDone: (email: string) => void;
}

/** Asks for the mail with the link to a new password, which is chosen on the server's own page. */
export function ResetPasswordScreen({ initialEmail, requestReset, onDone }: ResetPasswordScreenProps) {
  const [email, setEmail] = useState(initialEmail);
  const [busy, setBusy] = useState(false);
  const [answer, setAnswer] = useState<EmailRequestOutcome | null>(null);
  const leave = () => {
    if (!busy) onDone(email);
  };
  useBackLayer(true, 'authForm', leave);

  const send = async () => {
    if (busy || !email.trim()) return;
    setBusy(true);
    setAnswer(null);
    setAnswer(await requestReset(email));
    setBusy(false);
  };

  return (
    <CentredColumn>
      <AuthHeading text="Reset your password" />
      <Text style={authText.lead}>
        Enter the email you signed up with. We'll send a link to choose a new password.
      </Text>
      <AuthField
        label="Email"
        value={email}
        onChangeText={(text) => {
          setEmail(text);
          setAnswer(null);
        }}
        autoCapitalize="none"
        autoComplete="email"
        keyboardType="email-address"
        maxLength={MAX_EMAIL_LEN}
        editable={!busy}
        returnKeyType="send"
        onSubmitEditing={send}
      />
      {answer && (
        <AuthMessage tone={answer === 'ok' ? 'notice' : 'error'} text={EMAIL_REQUEST_TEXT.reset[answer]} />
      )}
      <AuthPrimaryButton label="Send reset link" busy={busy} disabled={!email.trim()} onPress={send} />
      <AuthTextButton label="Back to sign in" busy={busy} onPress={leave} />
    </CentredColumn>
  );
}
