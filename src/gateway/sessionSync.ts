import type { DeviceSession } from '../vocabulary/people';
import type { SendFrame, Synchroniser } from './contracts';
import { dispatcher, type Handlers } from './dispatch';
import { apiOf, createStore } from './store';

/** The devices that are signed in to the account, kept fresh while a screen shows them. */
export function createSessionSync({ send }: { readonly send: SendFrame }) {
  const store = createStore<{ readonly sessions: readonly DeviceSession[] | null }>({ sessions: null });
  let watched = false;
  const request = () => void send({ type: 'sessions-req' });

  const handlers: Handlers = {
    'auth-ok'() {
      if (watched) request();
    },
    sessions: ({ sessions }: { sessions: readonly DeviceSession[] }) => store.set({ sessions }),
  };

  const api = apiOf(store, {
    requestSessions() {
      watched = true;
      request();
    },
    releaseSessions() {
      watched = false;
    },
    revokeSession: (sessionId: string) => void send({ type: 'session-revoke', sessionId }),
    revokeOtherSessions: () => void send({ type: 'session-revoke-others' }),
  });

  return {
    get api() {
      return api();
    },
    handle: dispatcher(handlers),
    reset() {
      watched = false;
      store.reset();
    },
    subscribe: store.subscribe,
  } satisfies Synchroniser<unknown>;
}

export type SessionSync = ReturnType<typeof createSessionSync>;
export type SessionApi = SessionSync['api'];
