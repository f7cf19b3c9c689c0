// The order in which the phone starts, takes an account in and lets it go.
import type { Session, SessionState } from '../account/session/session';

/** Runs as long as the phone does; gives the function that ends it. */
type Service = () => () => void;

interface LifecycleSteps {
  readonly session: Pick<Session, 'get' | 'subscribe' | 'logout'>;
  readonly services: readonly Service[];
  /** Does nothing while neither of them has changed. */
  connect(serverUrl: string, authEpoch: number): void;
  disconnect(): void;
  /** Brings what was written in this account, and drops what was written in any other. */
  setWriter(userId: string | null): void;
  setSignedIn(signedIn: boolean): void;
  /** Takes away what was opened for the person who has just signed out. */
  dropOpened(): void;
  /** Takes away what an account has left on the screen and in the tray. */
  clear(): void;
  /** Tells the server what it has to know, while the connection still belongs to the account. */
  takeLeave(): void;
}

export function createLifecycle(steps: LifecycleSteps) {
  const { session } = steps;
  let last: SessionState | null = null;
  let ends: readonly (() => void)[] = [];

  const begin = () => {
    ends = steps.services.map((start) => start());
  };

  /** The session has changed. */
  const follow = () => {
    const now = session.get();
    const before = last;
    // Nobody is asked or connected before it is known which server is the person's.
    if (now === before || now.phase === 'checking') return;
    last = now;
    if (!before) begin();

    const userId = now.self?.id ?? null;
    if (!before || userId !== (before.self?.id ?? null)) steps.setWriter(userId);

    // The old account's connection goes with all that it has brought.
    steps.connect(now.serverUrl, now.authEpoch);

    if (now.phase === before?.phase) return;
    const signedIn = now.phase === 'signed-in';
    if (!signedIn) {
      if (before) steps.dropOpened();
      steps.clear();
    }
    steps.setSignedIn(signedIn);
  };

  return {
    start(): () => void {
      const leave = session.subscribe(follow);
      follow();
      return () => {
        leave();
        for (const end of ends) end();
        ends = [];
        last = null;
        steps.disconnect();
      };
    },
    /** The person signs out. */
    async signOut(): Promise<void> {
      steps.takeLeave();
      await session.logout();
    },
  };
}
