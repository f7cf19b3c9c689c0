import { afterEach, expect, test, vi } from 'vitest';
import { addAccount } from '../../../practice-server/people/accounts';
import { revoke } from '../../../practice-server/people/sessions';
import { type PracticeServer, startPracticeServer } from '../../../practice-server/server';
import { createHub } from '../../gateway/hub';
import { createGatewayChannel } from '../../gateway/line/channel';
import { createGatewayConnection } from '../../gateway/line/connection';
import { systemClock } from '../../platform/clock';
import { createFakeClock } from '../../platform/doubles/clock';
import { openNodeSocket } from '../../platform/doubles/nodeSocket';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import type { SecureStore } from '../../platform/storage/secureStore';
import { createTokenStore } from '../../state/stores/secureTokenStore';
import { DEFAULT_SERVER_URL } from '../../vocabulary/config';
import type { SelfUser } from '../../vocabulary/people/people';
import { accountName } from '../../vocabulary/server';
import { type AuthApi, authApi, type SignInResult } from './authApi';
import { type Forget, Session } from './session';
import { SignUpNotes } from './signUpNotes';

const TOKEN = 'rozerivu.sessionToken';
const ADDRESS = 'rozerivu.serverUrl';
const OWNER = 'rozerivu.owner';
const OTHER = 'wss://other.example';

const ann = { id: 'ann' } as SelfUser;
const signedInAs = (token: string, self = ann) => ({ ok: true as const, token, self });

/** Waits until everything in progress has ended. */
const settle = () => new Promise<void>((done) => setTimeout(done));

function setUp(
  stored: Record<string, string> = {},
  auth: Partial<AuthApi> = {},
  store?: SecureStore,
  ...forgets: readonly Forget[]
) {
  const secureStore = store ?? createFakeSecureStore(stored);
  const clock = createFakeClock();
  const done: string[] = [];
  const session = new Session({
    tokenStore: createTokenStore(secureStore),
    auth: { ...authApi, logout: async (url, token) => void done.push(`logout ${token} at ${url}`), ...auth },
    signUpNotes: new SignUpNotes(secureStore, clock),
  });
  session.forgetToo(...forgets, async () => void done.push('forget'));
  const stop = session.start();
  return { session, stop, secureStore, clock, done };
}

const loginAnswering = (answer: () => Promise<SignInResult<'invalid'>>): Partial<AuthApi> => ({
  login: answer,
});

/** A store whose next call of one kind waits to be let through. */
function createHeldStore(method: keyof SecureStore, stored: Record<string, string>) {
  const store = createFakeSecureStore(stored);
  const inner = store[method] as (...args: string[]) => Promise<never>;
  let release = () => {};
  const gate = new Promise<void>((open) => {
    release = open;
  });
  const held = { ...store, [method]: (...args: string[]) => gate.then(() => inner(...args)) };
  return { store, held, release: () => release() };
}

let server: PracticeServer | undefined;
afterEach(async () => {
  await server?.close();
  server = undefined;
});

test('a person signs up, verifies, signs in, comes back and signs out', async () => {
  server = await startPracticeServer();
  const { url, world, mailbox } = server;
  world.inviteCodes.add('WELCOME');
  const { session, secureStore } = setUp({ [ADDRESS]: url }, { logout: authApi.logout });
  await settle();
  expect(session.state).toMatchObject({ phase: 'signed-out', serverUrl: url });

  const form = { displayName: 'Ann', email: ' Ann@example.org ', password: 'long enough', inviteCode: 'NO' };
  expect(await session.signup(form)).toEqual({ ok: false, error: 'invite-invalid' });
  expect(await session.signup({ ...form, inviteCode: 'WELCOME' })).toEqual({ ok: true });
  expect(await session.login(form.email, form.password)).toBe('email-unverified');
  expect(await session.requestVerify(form.email)).toBe('ok');
  await fetch(url.replace('ws', 'http') + mailbox.mails.at(-1)?.path);
  expect(await session.login(form.email, 'wrong')).toBe('invalid-credentials');
  expect(await session.login('ann@EXAMPLE.org', form.password)).toBeNull();
  expect(session.state).toMatchObject({ phase: 'signed-in', authEpoch: 1, self: { displayName: 'Ann' } });
  const userId = session.state.self?.id;
  expect(session.takeArrival()).toEqual({ userId, isNewAccount: true, secretLink: null });
  expect(session.takeArrival()).toBeNull();

  const later = setUp({}, { logout: authApi.logout }, secureStore);
  await settle();
  expect(later.session.state).toMatchObject({ phase: 'signed-in', serverUrl: url, self: null });
  const token = await later.session.getSessionToken(url);
  expect([...world.sessions.values()].map((known) => known.token)).toEqual([token]);
  await later.session.logout();
  expect(later.session.state).toMatchObject({ phase: 'signed-out', authEpoch: 1 });
  expect([world.sessions.size, await secureStore.get(TOKEN)]).toEqual([0, null]);
});

test('a session that is ended elsewhere ends here, and its connection can’t bring it back', async () => {
  server = await startPracticeServer();
  const { url, world, hub } = server;
  addAccount(world, { displayName: 'Ann', email: 'a@b.c', password: 'x', verified: true });
  const { session, secureStore } = setUp({ [ADDRESS]: url });
  await settle();
  await session.login('a@b.c', 'x');
  const inputs = {
    adapterFor: () => ({
      getSessionToken: () => session.getSessionToken(url),
      onSessionToken: (token: string) => session.storeRotatedToken(token, url),
      platform: 'android',
      stunServers: [],
    }),
    syncs: createHub({}),
    onAuth: vi.fn(session.onGatewayAuth),
  };
  const connection = createGatewayConnection(createGatewayChannel(), inputs, {
    clock: systemClock,
    openSocket: openNodeSocket,
  });
  connection.connect(url, session.state.authEpoch);
  await expect.poll(() => inputs.onAuth).toHaveBeenCalledOnce();
  for (const { id } of [...world.sessions.values()]) revoke(id, hub);
  await expect.poll(() => session.state.phase).toBe('signed-out');
  expect(session.state).toMatchObject({ self: null, signOutNotice: 'This device was signed out.' });
  await settle();
  expect([await session.getSessionToken(url), await secureStore.get(TOKEN)]).toEqual([null, null]);
  connection.dispose();
});

test('a scanned code moves the device to another server only after asking', async () => {
  server = await startPracticeServer();
  const { url, world } = server;
  const account = addAccount(world, { displayName: 'Ann', email: 'a@b.c', password: 'x', verified: true });
  world.linkCodes.set('c0de', account.id);
  const { session, secureStore } = setUp();
  await settle();
  const code = (address: string) => JSON.stringify({ t: 'rozerivu-link', v: 1, url: address, code: 'c0de' });
  const never = () => Promise.reject(new Error('Nobody should be asked'));

  expect(await session.redeemLink('https://example.org', never)).toBe('bad-qr');
  expect(await session.redeemLink(code('ws://public.example'), never)).toBe('insecure-server');
  expect(await session.redeemLink(code(url), async () => false)).toBe('cancelled');
  expect(session.state).toMatchObject({ phase: 'signed-out', serverUrl: DEFAULT_SERVER_URL });
  expect(await session.redeemLink(code(url), async ({ toHost }) => toHost === url)).toBeNull();
  expect(session.state).toMatchObject({ phase: 'signed-in', serverUrl: url, self: { id: account.id } });
  expect(await secureStore.get(ADDRESS)).toBe(url);
  await session.logout();
  expect(await session.redeemLink(code(`${url}/other/path`), never)).toBe('invalid-code');
});

test.each<[string, Record<string, string>, RegExp | null]>([
  ['could not be read', { [TOKEN]: 'secret', [ADDRESS]: OTHER }, /serverUrl/],
  ['can’t be used', { [TOKEN]: 'secret', [ADDRESS]: 'ws://public.example' }, null],
])('a token whose server’s address %s goes to no server, not even later', async (_, stored, failing) => {
  const store = createFakeSecureStore(stored);
  const partly: SecureStore = {
    ...store,
    get: async (key) => (failing?.test(key) ? Promise.reject(new Error('broken')) : store.get(key)),
  };
  const { session } = setUp({}, {}, partly);
  await settle();
  expect(session.state).toMatchObject({ phase: 'signed-out', serverUrl: DEFAULT_SERVER_URL });
  expect(await session.getSessionToken(DEFAULT_SERVER_URL)).toBeNull();
  expect(await store.get(TOKEN)).toBe('secret');
  // The new address must not be stored beside the old server's token.
  expect(await session.setServerUrl('wss:third.example')).toBe(true);
  const next = setUp({}, {}, store);
  await settle();
  expect(next.session.state).toMatchObject({ phase: 'signed-out', serverUrl: 'wss://third.example' });
});

test('a token that could not be read at the start is found again, and only for its own server', async () => {
  const store = createFakeSecureStore({ [TOKEN]: 'secret', [ADDRESS]: OTHER });
  let reads = 0;
  const shaky: SecureStore = {
    ...store,
    get: async (key) => (key === TOKEN && reads++ === 0 ? Promise.reject(new Error('busy')) : store.get(key)),
  };
  const { session } = setUp({}, {}, shaky);
  await settle();
  expect(session.state.phase).toBe('signed-out');
  expect(await session.getSessionToken(DEFAULT_SERVER_URL)).toBeNull();
  expect(await session.getSessionToken(OTHER)).toBe('secret');
  session.onGatewayAuth(ann);
  expect(session.state).toMatchObject({ phase: 'signed-in', self: ann, authEpoch: 0 });
});

test('a session whose address can’t be stored lives for this run only', async () => {
  const store = createFakeSecureStore({ [ADDRESS]: OTHER });
  const noAddress: SecureStore = {
    ...store,
    delete: (key) => (key === ADDRESS ? Promise.reject(new Error('full')) : store.delete(key)),
  };
  const auth = loginAnswering(async () => signedInAs('new'));
  const { session } = setUp({}, auth, noAddress);
  await settle();
  await session.setServerUrl(null);
  expect(await session.login('a@b.c', 'x')).toBeNull();
  expect(await session.getSessionToken(DEFAULT_SERVER_URL)).toBe('new');
  expect(await session.storeRotatedToken('newer', DEFAULT_SERVER_URL)).toBe(false);
  expect([await store.get(TOKEN), await store.get(ADDRESS)]).toEqual([null, OTHER]);
});

test('a session that a full disk refuses, or loses later, is stored with the next connection', async () => {
  const store = createFakeSecureStore();
  const auth = loginAnswering(async () => signedInAs('new'));
  const { session } = setUp({}, auth, store);
  await settle();
  store.broken = true;
  expect(await session.login('a@b.c', 'x')).toBeNull();
  store.broken = false;
  for (const _ of ['refused', 'lost']) {
    session.onGatewayAuth(ann);
    await settle();
    expect(await store.get(TOKEN)).toBe('new');
    for (const key of [TOKEN, OWNER]) await store.delete(key);
  }
});

test('somebody counts as signed in only once the session is stored', async () => {
  const { store, held, release } = createHeldStore('set', {});
  const { session } = setUp(
    {},
    loginAnswering(async () => signedInAs('new')),
    held,
  );
  await settle();
  const signingIn = session.login('a@b.c', 'x');
  await settle();
  expect(session.state.phase).toBe('signed-out');
  release();
  await signingIn;
  expect([session.state.phase, await store.get(TOKEN)]).toEqual(['signed-in', 'new']);
});

test('signing out forgets everything at once, tells the server last and can’t be undone', async () => {
  const store = createFakeSecureStore({ [TOKEN]: 'secret', [ADDRESS]: OTHER });
  const undeletable: SecureStore = { ...store, delete: () => Promise.reject(new Error('read only')) };
  const { session, done } = setUp({}, {}, undeletable, () =>
    Promise.reject(new Error('The disk is damaged')),
  );
  await settle();
  session.onGatewayAuth(ann);
  const ended = session.logout();
  expect(session.state).toMatchObject({ phase: 'signed-out', self: null, authEpoch: 1 });
  expect(done).toEqual(['forget']);
  // Late frames of the old connection.
  session.onGatewayAuth(ann);
  session.onGatewayAuth(null, 'revoked');
  await ended;
  expect(session.state).toMatchObject({ phase: 'signed-out', self: null, signOutNotice: null });
  expect(done.at(-1)).toBe(`logout secret at ${OTHER}`);
  expect(await session.getSessionToken(OTHER)).toBeNull();
  expect(await store.get(TOKEN)).toBe('');
  expect(await session.storeRotatedToken('newer', OTHER)).toBe(false);
});

test('who signs out while the disk is full reads that this device may still be signed in', async () => {
  const refuse = () => Promise.reject(new Error('The disk is full'));
  const store = { ...createFakeSecureStore({ [TOKEN]: 'secret' }), set: refuse, delete: refuse };
  const { session } = setUp({}, {}, store);
  await settle();
  await session.logout();
  expect(session.state).toMatchObject({
    phase: 'signed-out',
    signOutNotice: expect.stringContaining('may still be signed in'),
  });
});

test('a token renewed while the session ends is not kept', async () => {
  const { store, held, release } = createHeldStore('set', { [TOKEN]: 'old', [ADDRESS]: OTHER });
  const { session } = setUp({}, {}, held);
  await settle();
  expect(await session.storeRotatedToken('foreign', DEFAULT_SERVER_URL)).toBe(false);
  const renewed = session.storeRotatedToken('newer', OTHER);
  await settle();
  session.onGatewayAuth(null, 'expired');
  release();
  expect(await renewed).toBe(false);
  await settle();
  expect([await session.getSessionToken(OTHER), await store.get(TOKEN)]).toEqual([null, null]);
});

test('a refused token does not take along what another window has stored since', async () => {
  const { session, secureStore, done } = setUp({ [TOKEN]: 'old', [ADDRESS]: OTHER });
  await settle();
  await secureStore.set(TOKEN, 'newer');
  session.onGatewayAuth(null, 'expired');
  expect(session.state.phase).toBe('signed-out');
  await settle();
  expect([await secureStore.get(TOKEN), done]).toEqual(['newer', []]);
});

test('a renewed token replaces the old one in memory and in the store', async () => {
  const { session, secureStore } = setUp({ [TOKEN]: 'old', [ADDRESS]: OTHER });
  await settle();
  expect(await session.storeRotatedToken('newer', OTHER)).toBe(true);
  expect([await session.getSessionToken(OTHER), await secureStore.get(TOKEN)]).toEqual(['newer', 'newer']);
});

test.each<[string, (session: Session, stop: () => void) => Promise<unknown>]>([
  ['the person chose another server', (session) => session.setServerUrl(OTHER)],
  ['the person signed out', (session) => session.logout()],
  ['the person left the form', async (session) => session.leaveSignIn()],
  ['the app was closed', async (_, stop) => stop()],
])('a sign-in answered after %s is given up', async (_, meanwhile) => {
  let answer = (_: SignInResult<'invalid'>) => {};
  const auth = loginAnswering(
    () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
  );
  const { session, secureStore, done, stop } = setUp({}, auth);
  await settle();
  const signingIn = session.login('a@b.c', 'x');
  await meanwhile(session, stop);
  answer(signedInAs('late'));
  // Not reported as an error: the person has moved on.
  expect(await signingIn).toBeNull();
  expect(session.state).toMatchObject({ phase: 'signed-out', self: null });
  expect(await secureStore.get(TOKEN)).toBeNull();
  expect(done.at(-1)).toBe(`logout late at ${DEFAULT_SERVER_URL}`);
});

test('saving the server that is in use already leaves a sign-in under way alone', async () => {
  const { session } = setUp(
    { [ADDRESS]: OTHER },
    loginAnswering(async () => signedInAs('new')),
  );
  await settle();
  const signingIn = session.login('a@b.c', 'x');
  void session.setServerUrl('wss:other.example/');
  expect(await signingIn).toBeNull();
  expect(session.state).toMatchObject({ phase: 'signed-in', serverUrl: OTHER });
});

test('each server’s reason has its notice, and a vague one never hides a clear one', async () => {
  const { session } = setUp(
    { [TOKEN]: 'secret' },
    loginAnswering(async () => signedInAs('new')),
  );
  await settle();
  const noticeAfter = (reason: 'expired' | 'auth-failed' | 'revoked') => {
    session.onGatewayAuth(null, reason);
    return session.state.signOutNotice;
  };
  expect(noticeAfter('expired')).toContain('expired');
  expect(noticeAfter('auth-failed')).toContain('expired');
  expect(noticeAfter('revoked')).toBe('This device was signed out.');
  expect(session.state.authEpoch).toBe(0);
  await session.login('a@b.c', 'x');
  expect(session.state).toMatchObject({ phase: 'signed-in', signOutNotice: null, authEpoch: 1 });
  expect(await session.setServerUrl(OTHER)).toBe(false);
});

test('a new account counts as made here once, for an hour, on its own server, also in another window', async () => {
  const [clock, secureStore] = [createFakeClock(), createFakeSecureStore()];
  const notes = new SignUpNotes(secureStore, clock);
  const opened = new SignUpNotes(secureStore, clock);
  await notes.note('wss://a', 'Ann@example.org ');
  expect(await opened.take('wss://b', 'ann@example.org')).toBe(false);
  clock.setNow(clock.now() + 3_600_000);
  expect(await opened.take('wss://a', ' ann@EXAMPLE.org')).toBe(true);
  expect(await notes.take('wss://a', 'ann@example.org')).toBe(false);
  await notes.note('wss://a', 'ann@example.org');
  clock.setNow(clock.now() + 3_600_001);
  expect(await notes.take('wss://a', 'ann@example.org')).toBe(false);
});

test.each([
  ['is still there for the same person', 'ann', true, 0],
  ['is deleted before anybody else signs in', 'ben', true, 1],
  ['is deleted if nobody knows any more whose it is', 'ann', false, 1],
])(
  'what was unsent as the session ended, while the store could not be read, %s',
  async (_, id, isNoted, times) => {
    const store = createFakeSecureStore({ [TOKEN]: 't1' });
    const forget = vi.fn();
    const start = async () => {
      const auth = loginAnswering(async () => signedInAs('t2', { id } as SelfUser));
      const { session } = setUp({}, auth, store);
      session.keepForOwner({ forget, setAside() {} });
      await settle();
      return session;
    };
    const session = await start();
    store.broken = !isNoted;
    session.onGatewayAuth(ann);
    await settle();
    store.broken = true;
    session.onGatewayAuth(null, 'expired');
    await settle();
    expect(forget).not.toHaveBeenCalled();
    store.broken = false;
    await (await start()).login('a@b.c', 'x');
    expect(forget).toHaveBeenCalledTimes(times);
  },
);

test('somebody else is signed in only after late code has deleted what it kept of the last person', async () => {
  const stored = { [OWNER]: accountName('ben', DEFAULT_SERVER_URL) };
  const { session } = setUp(
    stored,
    loginAnswering(async () => signedInAs('t1')),
  );
  const phases: string[] = [];
  let hasLine = false;
  session.keepingsComeWith(async () => {
    await settle();
    if (hasLine) session.keepForOwner({ forget: () => void phases.push(session.state.phase), setAside() {} });
    return hasLine;
  });
  await settle();
  expect([await session.login('a@b.c', 'x'), session.state.phase]).toEqual(['network', 'signed-out']);
  hasLine = true;
  expect(await session.login('a@b.c', 'x')).toBe(null);
  expect([...phases, session.state.phase]).toEqual(['signed-out', 'signed-in']);
});
