import { afterEach, expect, test, vi } from 'vitest';
import { type AuthApi, authApi, type SignupForm } from './authApi';
import { signupFailureText } from './authTexts';
import { canSubmitSignup, normalizeInviteCode, signupSubmitBlocker } from './signupRules';

afterEach(() => vi.unstubAllGlobals());

const LOCAL = 'ws://localhost:1';
const form: SignupForm = { displayName: 'Ann', email: 'a@b.c', password: '12345678', inviteCode: '' };
const self = { id: 'ann' };

const calls: Record<keyof AuthApi, (url: string) => Promise<unknown>> = {
  login: (url) => authApi.login(url, 'a@b.c', 'x'),
  logout: (url) => authApi.logout(url, 'token'),
  signup: (url) => authApi.signup(url, form),
  requestVerify: (url) => authApi.requestVerify(url, 'a@b.c'),
  requestReset: (url) => authApi.requestReset(url, 'a@b.c'),
  redeem: (url) => authApi.redeem(url, 'code'),
};

test.each<[keyof AuthApi, number, unknown, unknown]>([
  ['login', 200, { token: 't', self }, { ok: true, token: 't', self }],
  ['login', 200, { token: 't' }, { ok: false, error: 'invalid' }],
  ['login', 403, { error: 'banned' }, { ok: false, error: 'invalid' }],
  ['login', 502, '<h1>Bad Gateway</h1>', { ok: false, error: 'network' }],
  ['login', 405, '<h1>Not Allowed</h1>', { ok: false, error: 'network' }],
  ['login', 429, '<h1>Too Many Requests</h1>', { ok: false, error: 'rate-limited' }],
  ['redeem', 200, { self }, { ok: false, error: 'invalid-code' }],
  ['redeem', 429, { error: 'rate-limited' }, { ok: false, error: 'rate-limited' }],
  ['signup', 201, {}, { ok: false, error: 'failed' }],
  ['signup', 400, { error: 'new-rule' }, { ok: false, error: 'new-rule' }],
  ['signup', 500, '<h1>Oops</h1>', { ok: false, error: 'failed' }],
  ['requestReset', 202, {}, 'failed'],
  ['requestVerify', 429, '', 'rate-limited'],
])('%s answered with %i and %j', async (call, status, body, expected) => {
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  vi.stubGlobal('fetch', async () => new Response(text, { status }));
  expect(await calls[call](LOCAL)).toEqual(expected);
});

test('without an answer, and for an address that is not safe, each call says so', async () => {
  const fetch = vi.fn(() => Promise.reject(new TypeError('no route')));
  vi.stubGlobal('fetch', fetch);
  const outcomes = async (url: string) =>
    Promise.all(Object.values(calls).map(async (call) => JSON.stringify(await call(url)) ?? ''));
  const said = (error: string) => [
    `{"ok":false,"error":"${error}"}`,
    '',
    `{"ok":false,"error":"${error}"}`,
    `"${error}"`,
    `"${error}"`,
    `{"ok":false,"error":"${error}"}`,
  ];
  expect(await outcomes('ws://public.example')).toEqual(said('insecure-server'));
  expect(fetch).not.toHaveBeenCalled();
  expect(await outcomes(LOCAL)).toEqual(said('network'));
});

test('a sign-in that nobody answers ends after twenty seconds, and a session that comes later is given up', async () => {
  vi.useFakeTimers();
  let answer = (_: Response) => {};
  const asked: unknown[] = [];
  vi.stubGlobal('fetch', (url: string, { body }: RequestInit) => {
    asked.push([url, JSON.parse(String(body))]);
    return new Promise<Response>((done) => (answer = done));
  });
  const outcome = vi.fn();
  void authApi.login(LOCAL, 'a@b.c', 'x').then(outcome);
  await vi.advanceTimersByTimeAsync(19_999);
  expect(outcome).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(outcome).toHaveBeenCalledExactlyOnceWith({ ok: false, error: 'network' });
  answer(new Response(JSON.stringify({ token: 'late', self })));
  await vi.advanceTimersByTimeAsync(0);
  expect(asked.slice(1)).toEqual([['http://localhost:1/auth/logout', { token: 'late' }]]);
  vi.useRealTimers();
});

test('a server may take its time to send a mail before it answers', async () => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', (_: string, { signal }: RequestInit) => {
    return new Promise<Response>((done, fail) => {
      signal?.addEventListener('abort', () => fail(signal.reason));
      setTimeout(() => done(new Response('{}')), 50_000);
    });
  });
  const outcomes = Promise.all([calls.signup(LOCAL), calls.requestVerify(LOCAL), calls.requestReset(LOCAL)]);
  await vi.advanceTimersByTimeAsync(50_000);
  expect(await outcomes).toEqual([{ ok: true }, 'ok', 'ok']);
  vi.useRealTimers();
});

test('an unknown refusal of a sign-up has a general text', () => {
  expect(signupFailureText('constructor')).toBe(signupFailureText('failed'));
  expect(signupFailureText('email-taken')).toContain('already exists');
});

test.each<[Partial<SignupForm>, string | undefined]>([
  [{}, undefined],
  [{ email: ' ANN@Example.ORG ' }, undefined],
  [{ displayName: '   ' }, 'Fill in your name, email and password.'],
  [{ displayName: 'A' }, 'Check the fields marked in red.'],
  [{ displayName: 'Ann#1' }, 'Check the fields marked in red.'],
  [{ displayName: 'Ann♯1234' }, 'Check the fields marked in red.'],
  [{ email: 'ann@example' }, 'Check the fields marked in red.'],
  [{ email: 'ann@example.' }, 'Check the fields marked in red.'],
  [{ password: '1234567' }, 'Check the fields marked in red.'],
  [{ password: '      78' }, undefined],
])('a sign-up form with %j', (fields, blocker) => {
  expect(signupSubmitBlocker({ ...form, ...fields })).toBe(blocker);
  expect(canSubmitSignup({ ...form, ...fields })).toBe(blocker === undefined);
});

test('an invite code may be typed in any way', () => {
  expect(normalizeInviteCode(' ab\t12 c ')).toBe('AB12C');
});
