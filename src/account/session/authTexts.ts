// What a person reads after signing in, signing up or requesting a mail.
import { MAX_DISPLAY_NAME_LEN, MIN_DISPLAY_NAME_LEN, MIN_PASSWORD_LEN } from '../../vocabulary/limits';
import type { EmailRequestOutcome, LinkError, LoginError, SignupError } from './authApi';

export const LOGIN_ERROR_TEXT: Readonly<Record<LoginError, string>> = {
  invalid: 'Enter your email and password.',
  'invalid-credentials': 'Wrong email or password.',
  'email-unverified':
    'This account is not verified yet — open the link in the email we sent you, then sign in.',
  'rate-limited': 'Too many attempts — wait a minute and try again.',
  network: "Can't reach the server. Check your connection (and the server URL).",
  'insecure-server': "This server URL isn't allowed — use wss:// (or ws:// on a local network).",
};

/** The error of a sign-in right after the person was asked to open the mail. */
export const verifiedSignInText = (error: LoginError): string =>
  error === 'email-unverified'
    ? 'Not verified yet — open the link in the email we sent, then try again.'
    : LOGIN_ERROR_TEXT[error];

const MAIL_FAILURE_TEXT: Readonly<Record<Exclude<EmailRequestOutcome, 'ok'>, string>> = {
  'rate-limited': LOGIN_ERROR_TEXT['rate-limited'],
  network: LOGIN_ERROR_TEXT.network,
  'insecure-server': LOGIN_ERROR_TEXT['insecure-server'],
  failed: 'Something went wrong — try again.',
};

export const EMAIL_REQUEST_TEXT: Readonly<
  Record<'verify' | 'reset', Readonly<Record<EmailRequestOutcome, string>>>
> = {
  verify: {
    ...MAIL_FAILURE_TEXT,
    ok: 'If that account still needs verifying, a new link is on its way.',
  },
  reset: {
    ...MAIL_FAILURE_TEXT,
    ok: 'If that email has an account, a reset link is on its way. Open it to choose a new password, then sign in here.',
  },
};

// A map, since the codes come from the server: one could be the name of an inherited property.
const SIGNUP_ERROR_TEXT: ReadonlyMap<string, string> = new Map(
  Object.entries({
    'rate-limited': 'Too many attempts — wait a minute and try again.',
    invalid: 'Please fill in every field.',
    'bad-name': `That display name won't work — use ${MIN_DISPLAY_NAME_LEN}–${MAX_DISPLAY_NAME_LEN} characters (no "#").`,
    'bad-email': "That email address doesn't look right.",
    'bad-password': `Password must be at least ${MIN_PASSWORD_LEN} characters.`,
    'invite-required': 'An invite code is required — ask the person who runs this server for one.',
    'invite-invalid': "That invite code isn't valid — check for typos.",
    'invite-used': 'That invite code has already been used.',
    'invite-expired': 'That invite code has expired — ask for a fresh one.',
    'email-taken': 'An account with that email already exists. You can log in from the app.',
    full: 'Rozerivu is at capacity right now — signups are closed.',
    'name-full': 'That display name is over-subscribed — pick a different one.',
    unauthorized: 'Signup is unavailable right now.',
  }),
);

const signupErrorMessage = (error: SignupError): string =>
  SIGNUP_ERROR_TEXT.get(error) ?? 'Something went wrong — please try again.';

export function signupFailureText(error: SignupError): string {
  if (error === 'network') return LOGIN_ERROR_TEXT.network;
  if (error === 'insecure-server') return LOGIN_ERROR_TEXT['insecure-server'];
  return signupErrorMessage(error);
}

/** "cancelled" has no text: the person chose it. */
export const LINK_ERROR_TEXT: Readonly<Record<Exclude<LinkError, 'cancelled'>, string>> = {
  'bad-qr': "That doesn't look like a Rozerivu sign-in code. Open Settings → Devices on the desktop.",
  'insecure-server': "That code points at a server we can't reach securely — use a wss:// server.",
  'invalid-code': 'This code has expired or was already used. Generate a fresh one on the desktop.',
  'rate-limited': 'Too many attempts — wait a minute and try again.',
  network: "Can't reach the server. Check your connection.",
};
