// The HTTP requests for signing in, signing up and signing out. Failures are returned, never thrown, and nothing is
// sent to an address that `serverUrlOf` refuses.

import { systemClock } from '../../platform/clock';
import { JOIN_TOKEN } from '../../vocabulary/config';
import { isObject } from '../../vocabulary/jsonObject';
import type { SelfUser } from '../../vocabulary/people/people';
import { httpBase, serverUrlOf } from '../../vocabulary/server';
import { type JsonAnswer, postJson } from '../jsonPost';

export interface SignupForm {
  readonly displayName: string;
  readonly email: string;
  readonly password: string;
  readonly inviteCode: string;
}

type ReachError = 'network' | 'insecure-server';

const LOGIN_CODES = ['invalid', 'invalid-credentials', 'email-unverified', 'rate-limited'] as const;
const LINK_CODES = ['invalid-code', 'rate-limited'] as const;

export type LoginError = (typeof LOGIN_CODES)[number] | ReachError;
/** The errors of redeeming a sign-in code; `LinkError` adds an unreadable code and a sign-in that was given up. */
type RedeemError = (typeof LINK_CODES)[number] | ReachError;
export type LinkError = RedeemError | 'bad-qr' | 'cancelled';
export type EmailRequestOutcome = 'ok' | 'rate-limited' | 'failed' | ReachError;
/** One of the codes that have a text, or any other that the server sends. */
export type SignupError = 'failed' | ReachError | (string & {});

export interface SignedIn {
  readonly ok: true;
  readonly token: string;
  readonly self: SelfUser;
}
export interface Refused<E> {
  readonly ok: false;
  readonly error: E;
}
export type SignInResult<E> = SignedIn | Refused<E>;
export type SignupResult = { readonly ok: true } | Refused<SignupError>;

/** How long signing in or out waits for the server. */
const PATIENCE_MS = 20_000;
/** For all other requests: some servers send a mail before they answer. */
const LONG_PATIENCE_MS = 60_000;
/** How long a late response to a sign-in is awaited, to end the session that it brings. */
const LATEST_ANSWER_MS = 300_000;

async function post(
  serverUrl: string,
  path: string,
  fields: object,
  timeoutMs = LONG_PATIENCE_MS,
): Promise<JsonAnswer | ReachError> {
  const address = serverUrlOf(serverUrl);
  if (!address) return 'insecure-server';
  const answer = await postJson(httpBase(address) + path, fields, timeoutMs);
  return answer.status === 0 ? 'network' : answer;
}

const refused = <E>(error: E): Refused<E> => ({ ok: false, error });

/** Ends the token's session on the server; a failure is ignored. */
async function logout(serverUrl: string, token: string): Promise<void> {
  await post(serverUrl, '/auth/logout', { token }, PATIENCE_MS);
}

function signedInBy<E extends string>(
  answer: JsonAnswer | ReachError,
  codes: readonly E[],
  fallback: E,
): SignInResult<E | ReachError> {
  if (typeof answer === 'string') return refused(answer);
  // Comes from a proxy whose server is down, or from a host that only has files, and says nothing about what the person
  // typed.
  if (answer.status >= 500 || answer.status === 405) return refused('network');
  const { token, self, error } = answer.body ?? {};
  const accepted = answer.status >= 200 && answer.status < 300;
  if (accepted && typeof token === 'string' && token && isObject(self) && typeof self.id === 'string') {
    return { ok: true, token, self: self as unknown as SelfUser };
  }
  // A proxy that refuses too many requests doesn't know the server's codes.
  const known = answer.status === 429 ? 'rate-limited' : error;
  return refused(codes.find((code) => code === known) ?? fallback);
}

/** A session that arrives after the timeout is ended: the person has read that signing in failed. */
function signIn<E extends string>(
  serverUrl: string,
  path: string,
  fields: object,
  codes: readonly E[],
  fallback: E,
): Promise<SignInResult<E | ReachError>> {
  const asked = post(serverUrl, path, fields, LATEST_ANSWER_MS).then((answer) =>
    signedInBy(answer, codes, fallback),
  );
  return new Promise((answer) => {
    let isLate = false;
    const stopWaiting = systemClock.setTimer(PATIENCE_MS, () => {
      isLate = true;
      answer(refused('network'));
    });
    void asked.then((result) => {
      stopWaiting();
      if (isLate && result.ok) void logout(serverUrl, result.token);
      answer(result);
    });
  });
}

async function requestMail(serverUrl: string, path: string, email: string): Promise<EmailRequestOutcome> {
  const answer = await post(serverUrl, path, { email });
  if (typeof answer === 'string') return answer;
  if (answer.status === 200) return 'ok';
  return answer.status === 429 ? 'rate-limited' : 'failed';
}

export const authApi = {
  login: (serverUrl: string, email: string, password: string) =>
    signIn(serverUrl, '/auth/login', { email, password }, LOGIN_CODES, 'invalid'),

  logout,

  async signup(serverUrl: string, form: SignupForm): Promise<SignupResult> {
    const { displayName, email, password, inviteCode } = form;
    const answer = await post(serverUrl, '/auth/signup', {
      displayName,
      email,
      password,
      inviteCode,
      joinToken: JOIN_TOKEN,
    });
    if (typeof answer === 'string') return refused(answer);
    if (answer.status === 200) return { ok: true };
    const error = answer.body?.error;
    return refused(typeof error === 'string' ? error : 'failed');
  },

  requestVerify: (serverUrl: string, email: string) => requestMail(serverUrl, '/auth/request-verify', email),
  requestReset: (serverUrl: string, email: string) => requestMail(serverUrl, '/auth/request-reset', email),

  redeem: (serverUrl: string, code: string) =>
    signIn(serverUrl, '/auth/link/redeem', { code }, LINK_CODES, 'invalid-code'),
};

export type AuthApi = typeof authApi;
