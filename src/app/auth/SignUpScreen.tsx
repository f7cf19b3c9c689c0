import { useRef, useState } from 'react';
import type { TextInput } from 'react-native';
import type { SignupError, SignupForm } from '../../account/session/authApi';
import { signupFailureText } from '../../account/session/authTexts';
import { isDefaultServer, serverHostLabel } from '../../account/session/serverLabels';
import {
  normalizeInviteCode,
  signupEmailProblem,
  signupNameProblem,
  signupPasswordProblem,
  signupSubmitBlocker,
} from '../../account/session/signupRules';
import type { AuthSession } from '../../account/session/useAuthSession';
import { links } from '../../platform/links';
import { announce } from '../../platform/screen/announce';
import { toast } from '../../platform/screen/toast';
import { createStyles } from '../../ui/createStyles';
import { showAlert } from '../../ui/overlays/alert';
import { useBackLayer } from '../../ui/overlays/backLayers';
import { Text } from '../../ui/Text';
import { colors, typeScale } from '../../ui/theme';
import {
  MAX_ACCOUNT_INVITE_CODE_LEN,
  MAX_DISPLAY_NAME_LEN,
  MAX_EMAIL_LEN,
  MAX_PASSWORD_LEN,
  MIN_PASSWORD_LEN,
} from '../../vocabulary/limits';
import { httpBase } from '../../vocabulary/server';
import { CentredColumn } from '../CentredColumn';
import { CheckEmailStep } from './CheckEmailStep';
import { AuthField, AuthHeading, AuthMessage, AuthPrimaryButton, AuthTextButton } from './widgets';

const webSignupUrl = (serverUrl: string): string => `${httpBase(serverUrl)}/signup`;

async function openWebSignup(serverUrl: string): Promise<void> {
  const address = webSignupUrl(serverUrl);
  try {
    await links.openUrl(address);
  } catch {
    showAlert("Couldn't open your browser", `Go to ${address} to sign up.`);
  }
}

function passwordHelp(password: string): string {
  const short = password.length > 0 && password.length < MIN_PASSWORD_LEN;
  return short
    ? `${password.length}/${MIN_PASSWORD_LEN} — at least ${MIN_PASSWORD_LEN} characters`
    : `At least ${MIN_PASSWORD_LEN} characters.`;
}

type JudgedField = 'displayName' | 'email' | 'password';

/** What the form shows again to somebody who comes back to it. Never the password: the next person could find it. */
export type SignUpDraft = Omit<SignupForm, 'password'>;

interface SignUpScreenProps
  extends Pick<AuthSession, 'serverUrl' | 'signup' | 'requestVerify' | 'login' | 'leaveSignIn'> {
  initial: SignUpDraft;
  /** Called with the unsent form; if an account was made, only with the address to sign in with. */
  onDone: (draft: SignUpDraft) => void;
}

export function SignUpScreen({
  serverUrl,
  initial,
  signup,
  requestVerify,
  login,
  leaveSignIn,
  onDone,
}: SignUpScreenProps) {
  const [form, setForm] = useState<SignupForm>({ ...initial, password: '' });
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState<{ text: string; seq: number; code?: SignupError } | null>(null);
  const [touched, setTouched] = useState<ReadonlySet<JudgedField>>(new Set());
  const [tried, setTried] = useState(false);
  const [sentTo, setSentTo] = useState<string | null>(null);
  const messages = useRef(0);
  const emailInput = useRef<TextInput>(null);
  const passwordInput = useRef<TextInput>(null);
  const inviteInput = useRef<TextInput>(null);

  const hasLeft = useRef(false);
  const leave = () => {
    hasLeft.current = true;
    if (sentTo === null) {
      const { password: _, ...draft } = form;
      onDone(draft);
      return;
    }
    leaveSignIn();
    onDone({ displayName: '', email: sentTo, inviteCode: '' });
  };
  useBackLayer(true, 'authForm', leave);

  const showMessage = (text: string, code?: SignupError) => {
    messages.current++;
    setMessage({ text, seq: messages.current, code });
  };

  const create = async () => {
    if (busy) return;
    const blocker = signupSubmitBlocker(form);
    if (blocker) {
      setTried(true);
      showMessage(blocker);
      return;
    }
    setBusy(true);
    setMessage(null);
    const result = await signup({ ...form, inviteCode: normalizeInviteCode(form.inviteCode) });
    setBusy(false);
    if (!result.ok) {
      showMessage(signupFailureText(result.error), result.error);
      return;
    }
    const address = form.email.trim();
    setSentTo(address);
    const tell = hasLeft.current ? toast : announce;
    tell(`Account created. Check your email at ${address}.`);
  };

  if (sentTo !== null) {
    return (
      <CheckEmailStep
        requestVerify={requestVerify}
        login={login}
        email={sentTo}
        password={form.password}
        onDone={leave}
      />
    );
  }

  /** The common properties of the three fields that are checked. */
  const judged = (field: JudgedField, problem: (value: string) => string | undefined) => ({
    value: form[field],
    problem: tried || touched.has(field) ? problem(form[field]) : undefined,
    onChangeText: (text: string) => setForm({ ...form, [field]: text }),
    onBlur: () => setTouched(new Set(touched).add(field)),
    editable: !busy,
    returnKeyType: 'next' as const,
    submitBehavior: 'submit' as const,
  });

  return (
    <CentredColumn>
      <AuthHeading text="Create your account" />
      {!isDefaultServer(serverUrl) && <Text style={styles.server}>On {serverHostLabel(serverUrl)}</Text>}
      <AuthField
        {...judged('displayName', signupNameProblem)}
        label="Your name"
        help="How friends see you. You get a #number too, like Tibo#1234, so it doesn't have to be unique."
        autoCapitalize="words"
        autoComplete="name"
        maxLength={MAX_DISPLAY_NAME_LEN}
        onSubmitEditing={() => emailInput.current?.focus()}
      />
      <AuthField
        {...judged('email', signupEmailProblem)}
        ref={emailInput}
        label="Email"
        help="We send a link to check it's yours. Also used to reset your password."
        autoCapitalize="none"
        autoComplete="email"
        keyboardType="email-address"
        maxLength={MAX_EMAIL_LEN}
        onSubmitEditing={() => passwordInput.current?.focus()}
      />
      <AuthField
        {...judged('password', signupPasswordProblem)}
        ref={passwordInput}
        label="Password"
        help={passwordHelp(form.password)}
        secret
        autoCapitalize="none"
        autoComplete="new-password"
        maxLength={MAX_PASSWORD_LEN}
        onSubmitEditing={() => inviteInput.current?.focus()}
      />
      <AuthField
        ref={inviteInput}
        label="Invite code"
        help="From the person who invited you."
        value={form.inviteCode}
        onChangeText={(code) => setForm({ ...form, inviteCode: code })}
        autoCapitalize="characters"
        autoComplete="off"
        maxLength={MAX_ACCOUNT_INVITE_CODE_LEN}
        editable={!busy}
        returnKeyType="go"
        onSubmitEditing={create}
      />
      {message && <AuthMessage tone="error" text={message.text} seq={message.seq} />}
      {message?.code === 'unauthorized' && (
        <AuthTextButton
          role="link"
          label="Sign up on the web instead"
          hint="Opens the sign-up page in your browser"
          onPress={() => openWebSignup(serverUrl)}
        />
      )}
      <AuthPrimaryButton label="Create account" busy={busy} onPress={create} />
      <AuthTextButton label="Already have an account? Sign in" onPress={leave} />
    </CentredColumn>
  );
}

const styles = createStyles({
  server: { color: colors.warning, fontSize: typeScale.bodyLg, textAlign: 'center' },
});
