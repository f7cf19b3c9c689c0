import { type AuthApi, authApi } from '../../account/session/authApi';
import { Session } from '../../account/session/session';
import { SignUpNotes } from '../../account/session/signUpNotes';
import { createFakeAppState } from '../../platform/doubles/appState';
import { createFakeClock, type FakeClock } from '../../platform/doubles/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { createFakeSecureStore } from '../../platform/doubles/secureStore';
import { createFakeSockets } from '../../platform/doubles/socket';
import { createFakeTransfers } from '../../platform/doubles/transfers';
import { createListeners } from '../../platform/listeners';
import { createTokenStore } from '../../state/stores/secureTokenStore';
import { type PhoneHosts, thisDevice } from '../hosts';
import { createPhone } from '../phone';

export type TestFrame = { readonly type: string } & Readonly<Record<string, unknown>>;

export const HOME = 'wss://home.example';

export const createDisk = (token: string | null = 'secret', serverUrl = HOME) => ({
  secureStore: createFakeSecureStore({
    'rozerivu.serverUrl': serverUrl,
    ...(token && { 'rozerivu.sessionToken': token }),
  }),
  documents: createMemoryFolder(),
  media: createMemoryFolder(),
});
export type Disk = ReturnType<typeof createDisk>;

export interface TestPhoneOptions {
  /** What an earlier phone has stored; by default only a session. */
  readonly disk?: Disk;
  /** The address that opened the app. */
  readonly opened?: string | null;
  /** A clock that several phones share. */
  readonly clock?: FakeClock;
  readonly hosts?: Partial<PhoneHosts>;
  readonly auth?: Partial<AuthApi>;
}

/** The whole phone as the app makes it, with the time and the server controlled by the test. */
export async function startTestPhone({
  disk = createDisk(),
  opened = null,
  clock = createFakeClock(),
  hosts = {},
  auth = {},
}: TestPhoneOptions = {}) {
  const appState = createFakeAppState();
  const sockets = createFakeSockets();
  const urls = createListeners<string>();
  const session = new Session({
    tokenStore: createTokenStore(disk.secureStore),
    auth: { ...authApi, logout: async () => {}, ...auth },
    signUpNotes: new SignUpNotes(disk.secureStore, clock),
  });
  const phone = createPhone(session, {
    ...thisDevice,
    clock,
    appState,
    openSocket: sockets.open,
    secureStore: disk.secureStore,
    documents: () => disk.documents,
    media: () => disk.media,
    httpTransfers: createFakeTransfers(),
    selfUpdate: { ...thisDevice.selfUpdate, clock },
    ...hosts,
    links: {
      initialUrl: () => opened,
      forgetInitialUrl() {},
      onUrl: urls.add,
      openUrl: async () => {},
      canOpenAppSettings: false,
      openAppSettings: async () => {},
    },
  });
  const stop = phone.start();
  session.start();
  await clock.advance(0);
  const server = () => sockets.last();

  return {
    phone,
    disk,
    session,
    clock,
    appState,
    sockets,
    openUrl: urls.call,
    stop,
    /** Delivers frames from the server. */
    deliver(...frames: readonly TestFrame[]) {
      for (const frame of frames) server().deliver(frame);
    },
    /** Accepts the newest connection, and signs the account in on it. */
    async signIn(features: object = {}) {
      server().accept();
      await clock.advance(0);
      server().deliver({ type: 'auth-ok', self: { id: 'me', displayName: 'Me' }, sessionId: 's', features });
      server().deliver({ type: 'pong' });
    },
    /** Returns the frames of one type sent since it was last asked, without the type. */
    take(wanted: string) {
      const { sent, frames } = server();
      const found = frames.filter(({ type }) => type === wanted);
      sent.splice(0, sent.length, ...sent.filter((text) => JSON.parse(text).type !== wanted));
      return found.map(({ type: _, ...fields }) => fields);
    },
  };
}

export type TestPhone = Awaited<ReturnType<typeof startTestPhone>>;
