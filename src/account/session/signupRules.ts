// The sign-up form, judged field by field before it is sent. An empty field shows no problem.
import {
  MAX_DISPLAY_NAME_LEN,
  MAX_EMAIL_LEN,
  MAX_PASSWORD_LEN,
  MIN_DISPLAY_NAME_LEN,
  MIN_PASSWORD_LEN,
} from '../../vocabulary/limits';
import {
  FAKE_TAG_NAME_PROBLEM,
  fakesTagAsNewName,
  sanitizeSingleLineName,
} from '../../vocabulary/people/names';
import type { SignupForm } from './authApi';

const EMAIL_RE = /^[^@\s]+@[^@\s]+\.[^@\s]+$/;

const cleanName = (name: string) => sanitizeSingleLineName(name, name.length);

export function signupNameProblem(name: string): string | undefined {
  const clean = cleanName(name);
  if (clean === '') return undefined;
  if (clean.length < MIN_DISPLAY_NAME_LEN || clean.length > MAX_DISPLAY_NAME_LEN) {
    return `Use ${MIN_DISPLAY_NAME_LEN}–${MAX_DISPLAY_NAME_LEN} characters.`;
  }
  if (clean.includes('#')) return 'A name can’t contain “#” — your #number is added for you.';
  return fakesTagAsNewName(clean) ? FAKE_TAG_NAME_PROBLEM : undefined;
}

export function signupEmailProblem(email: string): string | undefined {
  const address = email.trim().toLowerCase();
  if (address === '' || (address.length <= MAX_EMAIL_LEN && EMAIL_RE.test(address))) return undefined;
  return "That email address doesn't look right.";
}

export function signupPasswordProblem(password: string): string | undefined {
  if (password === '') return undefined;
  if (password.length < MIN_PASSWORD_LEN) return `Use at least ${MIN_PASSWORD_LEN} characters.`;
  if (password.length > MAX_PASSWORD_LEN) return `At most ${MAX_PASSWORD_LEN} characters.`;
  return undefined;
}

/** Why the form can't be sent yet; none when it can. The server judges the invite code. */
export function signupSubmitBlocker({ displayName, email, password }: SignupForm): string | undefined {
  if (!cleanName(displayName) || !email.trim() || !password) return 'Fill in your name, email and password.';
  const problem =
    signupNameProblem(displayName) ?? signupEmailProblem(email) ?? signupPasswordProblem(password);
  return problem && 'Check the fields marked in red.';
}

export const canSubmitSignup = (form: SignupForm): boolean => signupSubmitBlocker(form) === undefined;

export const normalizeInviteCode = (code: string): string => code.replace(/\s+/g, '').toUpperCase();
