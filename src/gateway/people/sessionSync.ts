import { apiOf, createStore, patch } from '../../state/store';
import type { DeviceSession } from '../../vocabulary/people/people';
import { connectionFrames } from '../line/frames';
import type { Send, SentBy } from '../line/sentFrames';
import { Waiters } from '../line/waiters';
import type { GatewayBase } from '../subsystem';
import { createSynchroniser, type Handlers } from '../synchroniser';
import { peopleFrames } from './frames';
import type { sessionSends } from './sends';

/** How long to wait for another device's sign-out, and then for a list that may show it after all. */
export const REVOKE_WAIT_MS = 8000;
const LOOK_AGAIN_MS = 4000;

const LIST = { type: 'sessions-req' } as const;
const OTHERS = 'others';
const NOBODY: ReadonlySet<string> = new Set();

interface SessionState {
  readonly sessions: readonly DeviceSession[] | null;
  /** The list was asked for on this connection, for a screen that is still open. */
  readonly sessionsFresh: boolean;
  /** The devices that are being signed out from here. */
  readonly sessionsEnding: ReadonlySet<string>;
}

interface SessionSyncOptions extends Pick<GatewayBase, 'awaitLive' | 'clock'> {
  readonly send: Send<typeof sessionSends>;
}

/** The devices that are signed in to the account, kept fresh while a screen shows them. */
export function createSessionSync(base: SessionSyncOptions) {
  const { send } = base;
  const store = createStore<SessionState>({
    sessions: null,
    sessionsFresh: false,
    sessionsEnding: NOBODY,
  });
  const state = store.get;
  let watched = false;
  /** The devices being signed out, by the key of the request that waits for it. */
  const ending = new Map<string, ReadonlySet<string>>();
  const showEnding = () =>
    patch(store, {
      sessionsEnding: ending.size ? new Set([...ending.values()].flatMap((s) => [...s])) : NOBODY,
    });
  const waiters = new Waiters<boolean | null, SentBy<typeof sessionSends>>(base);

  /**
   * Signs devices out; true once a list lacks them. These frames never wait: hours later they would hit devices that
   * nobody meant.
   */
  const end = async (
    key: string,
    ids: ReadonlySet<string>,
    frame: SentBy<typeof sessionSends>,
  ): Promise<boolean> => {
    ending.set(key, ids);
    showEnding();
    const wait = { liveMs: REVOKE_WAIT_MS, offline: false, replyMs: REVOKE_WAIT_MS, noReply: null };
    const ended =
      (await waiters.ask(key, { ...wait, frame })) ??
      (await waiters.ask(key, { ...wait, frame: LIST, liveMs: 0, replyMs: LOOK_AGAIN_MS, noReply: false }));
    ending.delete(key);
    showEnding();
    return ended === true;
  };

  const frames = { ...connectionFrames, ...peopleFrames };
  const handlers: Handlers<typeof frames> = {
    'auth-ok'() {
      patch(store, { sessionsFresh: false });
      if (watched) send(LIST);
    },
    sessions({ sessions }) {
      patch(store, { sessions, sessionsFresh: watched });
      const listed = new Set(sessions.map(({ id }) => id));
      for (const [key, ids] of ending) {
        if (![...ids].some((id) => listed.has(id))) waiters.end(key, true);
      }
    },
  };

  const api = apiOf(
    store,
    {
      requestSessions() {
        watched = true;
        send(LIST);
      },
      releaseSessions() {
        watched = false;
        patch(store, { sessionsFresh: false });
      },
      /** Like `revokeOtherSessions`, tells whether the devices are signed out. */
      revokeSession: (sessionId: string): Promise<boolean> =>
        end(sessionId, new Set([sessionId]), { type: 'session-revoke', sessionId }),
      revokeOtherSessions(): Promise<boolean> {
        const others = state().sessions?.filter(({ current }) => !current) ?? [];
        return end(OTHERS, new Set(others.map(({ id }) => id)), { type: 'session-revoke-others' });
      },
    },
    store.get,
  );

  return createSynchroniser({
    api,
    frames,
    handlers,
    reset() {
      watched = false;
      // Ends the requests without an error: their account has signed out.
      waiters.endAll(true);
      ending.clear();
      store.reset();
    },
    dispose: () => waiters.endAll(true),
  });
}
