import { apiOf, createStore, patch } from '../../state/store';
import type { DeviceSession } from '../../vocabulary/people/people';
import type { SendFrame } from '../contracts';
import { connectionFrames } from '../line/frames';
import { createSynchroniser, type Handlers } from '../synchroniser';
import { peopleFrames } from './frames';

/** The devices that are signed in to the account, kept fresh while a screen shows them. */
export function createSessionSync({ send }: { readonly send: SendFrame }) {
  const store = createStore<{ readonly sessions: readonly DeviceSession[] | null }>({ sessions: null });
  let watched = false;
  const request = () => void send({ type: 'sessions-req' });

  const frames = { ...connectionFrames, ...peopleFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok'() {
      if (watched) request();
    },
    sessions: ({ sessions }) => patch(store, { sessions }),
  };

  const api = apiOf(
    store,
    {
      requestSessions() {
        watched = true;
        request();
      },
      releaseSessions() {
        watched = false;
      },
      revokeSession: (sessionId: string) => void send({ type: 'session-revoke', sessionId }),
      revokeOtherSessions: () => void send({ type: 'session-revoke-others' }),
    },
    store.get,
  );

  return createSynchroniser({
    api,
    frames,
    handlers,
    reset() {
      watched = false;
      store.reset();
    },
  });
}
