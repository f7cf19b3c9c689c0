import { setImmediate as settle } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { pick, seededDice } from '../../platform/doubles/dice';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { log } from '../../platform/log';
import { createTokenStore } from '../../state/stores/secureTokenStore';
import { DEFAULT_SERVER_URL } from '../../vocabulary/config';
import type { SelfUser } from '../../vocabulary/people/people';
import { accountName } from '../../vocabulary/server';
import { authApi } from './authApi';
import { Session } from './session';
import { SignUpNotes } from './signUpNotes';

const SERVERS = [DEFAULT_SERVER_URL, 'wss://other.example'];
const PEOPLE = ['ann', 'ben'];

/** A phone whose disk fills up, fails, and loses all that is stored, while people sign in and out. */
function phone(seed: number) {
  const roll = seededDice(seed);
  const disk = createFakeSecureStore();
  let isFull = false;
  const tokenStore = createTokenStore({
    ...disk,
    // Now and then there is room for a little.
    set: async (key, text) => (isFull && roll(3) ? Promise.reject(new Error('full')) : disk.set(key, text)),
  });
  let tokens = 0;
  /** Names whom the token is for, and its server. */
  const tokenFor = (person: string, serverUrl: string) => [person, serverUrl, ++tokens].join(' ');
  const open = (wasSignedIn: boolean) => {
    const session = new Session({
      tokenStore,
      auth: {
        ...authApi,
        login: async (url, id) => ({ ok: true, token: tokenFor(id, url), self: { id } as SelfUser }),
        logout: async () => {},
      },
      signUpNotes: new SignUpNotes(disk),
    });
    session.start(wasSignedIn);
    return session;
  };
  let session = open(false);
  const isSignedIn = () => session.state.phase === 'signed-in';

  const moves = {
    disk() {
      isFull = roll(3) === 0;
      disk.broken = roll(6) === 0;
    },
    /** The browser deletes all that the site has stored. */
    async loss() {
      await Promise.all([
        tokenStore.clearToken(),
        tokenStore.setServerUrl(null),
        tokenStore.setOwner(null),
      ]).catch(() => {});
    },
    async signIn() {
      if (isSignedIn()) return;
      await session.setServerUrl(pick(roll, SERVERS));
      await session.login(pick(roll, PEOPLE), 'x');
    },
    async connection() {
      const { serverUrl } = session.state;
      const [person, server] = (await session.getSessionToken(serverUrl))?.split(' ') ?? [];
      if (!person) return;
      expect(server).toBe(serverUrl);
      session.onGatewayAuth({ id: person } as SelfUser);
    },
    async newToken() {
      const { serverUrl, self } = session.state;
      if (self) await session.storeRotatedToken(tokenFor(self.id, serverUrl), serverUrl);
    },
    signOut: () => session.logout(),
    refusal: () => session.onGatewayAuth(null, 'expired'),
    async restart() {
      const wasSignedIn = isSignedIn();
      session = open(wasSignedIn);
      await settle();
      const { signOutNotice } = session.state;
      if (!disk.broken) expect(signOutNotice !== null).toBe(wasSignedIn && !isSignedIn());
    },
  };

  return {
    moves,
    state: () => session.state,
    async move() {
      const often = ['signIn', 'connection', 'newToken', 'loss', 'restart'] as const;
      const name = pick(roll, [...often, ...often, 'disk', 'signOut', 'refusal'] as const);
      // Everything else may happen while the last thing is still being stored.
      const isQuiet = name === 'restart' || name === 'loss';
      if (isQuiet) await settle();
      const done = moves[name]();
      if (isQuiet || roll(2)) {
        await done;
        await settle();
      }
      return name;
    },
    async repair() {
      isFull = false;
      disk.broken = false;
      await settle();
    },
    async stored() {
      const [token, address, owner] = [
        await tokenStore.getToken(),
        await tokenStore.getServerUrl(),
        await tokenStore.getOwner(),
      ];
      return { token: token || null, server: address ?? DEFAULT_SERVER_URL, owner };
    },
  };
}

test('a session outlives any trouble with the disk after the next connection, and its token stays with its server', async () => {
  vi.spyOn(log, 'warn').mockReturnValue();
  for (let seed = 1; seed <= 200; seed++) {
    const { moves, move, repair, state, stored } = phone(seed);
    await settle();
    const story: string[] = [];
    for (let count = 0; count < 25; count++) story.push(await move());
    await settle();
    await repair();
    const about = `seed ${seed}: ${story.join(', ')}`;
    await moves.connection();
    await settle();
    const { phase, self, serverUrl } = state();
    const { token, server, owner } = await stored();
    if (token) expect(token.split(' ')[1], about).toBe(server);
    if (phase === 'signed-out') continue;
    expect([token?.split(' ')[0], server, owner], about).toEqual([
      self?.id,
      serverUrl,
      accountName(self?.id ?? '', serverUrl),
    ]);
    await moves.restart();
    expect(state(), about).toMatchObject({ phase: 'signed-in', serverUrl });
    await moves.signOut();
    await moves.restart();
    expect(state(), about).toMatchObject({ phase: 'signed-out', signOutNotice: null });
  }
});
