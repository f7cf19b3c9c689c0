// The order in which the phone starts, signs an account in and signs it out.
import type { Session, SessionState } from '../account/session/session';

/** Runs as long as the phone does; returns the function that ends it. */
type Service = () => () => void;

interface LifecycleSteps {
  readonly session: Pick<Session, 'get' | 'subscribe' | 'logout'>;
  readonly services: readonly Service[];
  /** Does nothing when neither argument has changed. */
  connect(serverUrl: string, authEpoch: number): void;
  disconnect(): void;
  /** Loads what this account has written but not sent, and drops what any other account has written. */
  setWriter(userId: string | null): void;
  setSignedIn(signedIn: boolean): void;
  /** Closes what was opened for the person who has just signed out. */
  dropOpened(): void;
  /** Removes what an account has left on the screens and among the notifications. */
  clear(): void;
  /** Tells the server of a sign-out while the connection still belongs to the account. */
  takeLeave(): void;
}

export function createLifecycle(steps: LifecycleSteps) {
  const { session } = steps;
  let last: SessionState | null = null;
  let ends: readonly (() => void)[] = [];

  const begin = () => {
    ends = steps.services.map((start) => start());
  };

  /** To be called when the session has changed. */
  const follow = () => {
    const now = session.get();
    const before = last;
    // Nothing starts or connects before the stored session has told which server is the person's.
    if (now === before || now.phase === 'checking') return;
    last = now;
    if (!before) begin();

    const userId = now.self?.id ?? null;
    if (!before || userId !== (before.self?.id ?? null)) steps.setWriter(userId);

    // Closes the old account's connection, with everything that it has loaded.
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
    async signOut(): Promise<void> {
      steps.takeLeave();
      await session.logout();
    },
  };
}
