import { expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { type RenderResult, render } from 'vitest-browser-react';
import type { AuthSession } from '../../account/session/useAuthSession';
import { DEFAULT_SERVER_URL } from '../../vocabulary/config';
import { LoginScreen } from './LoginScreen';

const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByLabelText(name, { exact: true });
let screen: RenderResult;
/** Searches the screen alone: announcements for screen readers are outside it. */
const text = (words: string) => screen.locator.getByText(words);

/** Opens the sign-in screen; `answers` are the session's answers to its calls. */
async function open(answers: Partial<AuthSession>) {
  const session: AuthSession = {
    phase: 'signed-out',
    self: null,
    serverUrl: DEFAULT_SERVER_URL,
    authEpoch: 0,
    signOutNotice: null,
    login: vi.fn(async () => null),
    leaveSignIn: vi.fn(),
    signup: vi.fn(async () => ({ ok: true }) as const),
    requestVerify: vi.fn(async () => 'ok' as const),
    requestReset: vi.fn(async () => 'ok' as const),
    redeemLink: vi.fn(async () => null),
    setServerUrl: vi.fn(async () => true),
    ...answers,
  };
  screen = await render(<LoginScreen {...session} />);
  return session;
}

test('the verification mail is offered after a sign-in that lacked it, until it was sent', async () => {
  const outcomes = ['rate-limited', 'ok'] as const;
  let asked = 0;
  const { login } = await open({
    login: vi.fn(async () => 'email-unverified' as const),
    requestVerify: async () => outcomes[asked++]!,
  });
  await field('Email').fill('   ');
  await field('Password').fill('secret');
  await button('Sign in').click();
  expect(login).not.toHaveBeenCalled();

  await field('Email').fill('ada@example.org');
  await field('Password').fill(' secret ');
  await userEvent.keyboard('{Enter}');
  expect(login).toHaveBeenCalledExactlyOnceWith('ada@example.org', ' secret ');
  const resend = button('Send the verification email again');
  await resend.click();
  await expect.element(text('Too many attempts')).toBeVisible();
  await resend.click();
  await expect.element(text('a new link is on its way')).toBeVisible();
  await expect.element(resend).not.toBeInTheDocument();
});

test('a server address is checked, and shown as it is used', async () => {
  const { setServerUrl } = await open({ setServerUrl: vi.fn(async () => false) });
  await button('Advanced').click();
  await field('Server address').fill('ws://chat.example');
  await button('Save server').click();
  await expect.element(text('Plaintext ws:// is only allowed')).toBeVisible();
  await field('Server address').fill('ws://192.168.1.5:8080');
  await button('Save server').click();
  await expect.element(text('only over wss://')).toBeVisible();
  expect(setServerUrl).not.toHaveBeenCalled();
  await field('Server address').fill(' wss:chat.example/ ');
  await button('Save server').click();
  await expect.element(text('Server set to wss://chat.example')).toBeVisible();
  await expect.element(field('Server address')).toHaveValue('wss://chat.example');
  await field('Server address').fill(DEFAULT_SERVER_URL);
  await button('Save server').click();
  expect(vi.mocked(setServerUrl).mock.calls).toEqual([['wss://chat.example'], [null]]);
});

test('whatever is typed goes to the server on the screen, saved or not', async () => {
  const asked: string[] = [];
  const { setServerUrl } = await open({
    setServerUrl: vi.fn(async (url) => asked.push(`to ${url}`) > 0),
    login: async () => {
      asked.push('sign in');
      return 'invalid-credentials';
    },
  });
  await button('Advanced').click();
  const address = field('Server address');
  await address.fill('chat.example');
  await field('Email').fill('ada@example.org');
  await field('Password').fill('secret');
  for (const name of ['Sign in', 'Forgot password?', 'Create an account']) {
    await button(name).click();
    await expect.element(text('Enter a valid ws:// or wss:// URL.')).toBeVisible();
  }
  expect(asked).toEqual([]);

  await address.fill('wss://chat.example');
  await button('Sign in').click();
  await expect.element(text('Wrong email or password.')).toBeVisible();
  expect(asked).toEqual(['to wss://chat.example', 'sign in']);
  await address.fill('wss://other.example');
  await button('Forgot password?').click();
  await expect.element(button('Send reset link')).toBeVisible();
  expect(setServerUrl).toHaveBeenLastCalledWith('wss://other.example');
});

test('sign-up shows a problem once its field was left, and offers the web where the app may not', async () => {
  const { signup } = await open({
    signup: vi.fn(async () => ({ ok: false, error: 'unauthorized' }) as const),
  });
  await field('Email').fill('ada@example.org');
  await button('Create an account').click();
  await field('Password').fill('short');
  await expect.element(text('5/8 — at least 8 characters')).toBeVisible();
  await field('Your name').fill('Ada');
  await expect.element(text('Use at least 8 characters.')).toBeVisible();
  await field('Password').fill('long enough');
  await field('Invite code').click();
  // Types like a phone's keyboard, which rewrites the current word with each letter.
  const phone = cdp() as unknown as { send(method: string, params: object): Promise<void> };
  for (const text of ['w', 'we']) {
    await phone.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    });
  }
  await phone.send('Input.insertText', { text: 'wel come' });
  await userEvent.keyboard('{Enter}');
  expect(signup).toHaveBeenCalledExactlyOnceWith({
    displayName: 'Ada',
    email: 'ada@example.org',
    password: 'long enough',
    inviteCode: 'WELCOME',
  });
  await expect.element(page.getByRole('link', { name: 'Sign up on the web instead' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(field('Email')).toHaveValue('ada@example.org');
  await expect.element(button('Sign in')).toBeVisible();
});

test('back gives up a sign-up that nobody answers, and all but the password is there again', async () => {
  let answer = (_: { ok: true }) => {};
  const { leaveSignIn } = await open({ signup: () => new Promise((done) => (answer = done)) });
  const typed = { 'Your name': 'Ada', Email: 'ada@example.org', 'Invite code': 'WELCOME' };
  await button('Create an account').click();
  for (const [name, value] of Object.entries(typed)) await field(name).fill(value);
  await field('Password').fill('long enough');
  await button('Create account').click();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Sign in')).toBeVisible();
  answer({ ok: true });
  await expect.element(page.getByTestId('toast')).toHaveTextContent('Check your email at ada@example.org');

  await button('Create an account').click();
  for (const [name, value] of Object.entries(typed)) await expect.element(field(name)).toHaveValue(value);
  await expect.element(field('Password')).toHaveValue('');
  await field('Password').fill('long enough');
  await button('Create account').click();
  answer({ ok: true });
  await expect.element(text('We sent a link to')).toBeVisible();
  expect(leaveSignIn).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  expect(leaveSignIn).toHaveBeenCalledOnce();
  await button('Create an account').click();
  await expect.element(field('Your name')).toHaveValue('');
});

test('back waits for the answer to a reset', async () => {
  let answer = (_: 'network') => {};
  await open({ requestReset: () => new Promise((done) => (answer = done)) });
  await button('Forgot password?').click();
  await expect.element(button('Send reset link')).toBeDisabled();
  await field('Email').fill('ada@example.org');
  await userEvent.keyboard('{Enter}');
  await userEvent.keyboard('{Escape}');
  answer('network');
  await expect.element(text("Can't reach the server.")).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('Sign in')).toBeVisible();
});
