import { useState } from 'react';
import { EMAIL_REQUEST_TEXT, verifiedSignInText } from '../../account/session/authTexts';
import type { AuthSession } from '../../account/session/useAuthSession';
import { createStyles } from '../../ui/createStyles';
import { Text } from '../../ui/Text';
import { colors } from '../../ui/theme';
import { CentredColumn } from '../CentredColumn';
import {
  AuthHeading,
  AuthMessage,
  AuthPrimaryButton,
  AuthSecondaryButton,
  AuthTextButton,
  authText,
} from './widgets';

interface CheckEmailStepProps extends Pick<AuthSession, 'requestVerify' | 'login'> {
  email: string;
  password: string;
  onDone: () => void;
}

/** The account exists, but opens only once its address is verified. */
export function CheckEmailStep({ email, password, requestVerify, login, onDone }: CheckEmailStepProps) {
  const [signingIn, setSigningIn] = useState(false);
  const [resending, setResending] = useState(false);
  const [message, setMessage] = useState<{ tone: 'error' | 'notice'; text: string } | null>(null);

  const signIn = async () => {
    setSigningIn(true);
    setMessage(null);
    const failure = await login(email, password);
    setSigningIn(false);
    if (failure) setMessage({ tone: 'error', text: verifiedSignInText(failure) });
  };

  const resend = async () => {
    setResending(true);
    setMessage(null);
    const outcome = await requestVerify(email);
    setResending(false);
    setMessage({ tone: outcome === 'ok' ? 'notice' : 'error', text: EMAIL_REQUEST_TEXT.verify[outcome] });
  };

  return (
    <CentredColumn>
      <AuthHeading text="Check your email" />
      <Text style={authText.lead}>We sent a link to</Text>
      <Text selectable style={styles.address}>
        {email}
      </Text>
      <Text style={authText.lead}>
        Open it to verify your email, then come back here and sign in. Can't find it? Check your spam folder,
        or send it again.
      </Text>
      {message && <AuthMessage {...message} />}
      <AuthPrimaryButton label="I've verified — sign in" busy={signingIn} onPress={signIn} />
      <AuthSecondaryButton label="Send the email again" busy={resending} onPress={resend} />
      <AuthTextButton label="Back to sign in" onPress={onDone} />
    </CentredColumn>
  );
}

const styles = createStyles({
  address: { color: colors.text, fontSize: 18, fontWeight: '600', textAlign: 'center' },
});
