// The windows of one browser share one stored session and one outbox, which only one of them can work with.
import { createListeners } from './listeners';
import { pendingDone } from './pendingWork';

/** "elsewhere" is final: what a window remembers is old by then, so that only a new start brings it back. */
export type WindowStanding = 'waiting' | 'live' | 'elsewhere';

export interface SoleWindow {
  get(): WindowStanding;
  subscribe(listener: () => void): () => void;
  /** Takes the place of the window that is live. Resolves when this one is. */
  enter(): Promise<void>;
  /** Lets the next window in, to be called when nothing here works with what they share any more. */
  leave(): Promise<void>;
}

/** A system that runs the app once. */
export const onlyWindow: SoleWindow = {
  get: () => 'live',
  subscribe: () => () => {},
  enter: async () => {},
  leave: async () => {},
};

/** How long a window may take to finish what it writes. One that hangs or sleeps must not keep the person out. */
const PATIENCE_MS = 3000;

export function createSoleWindow(name: string, locks: LockManager, patienceMs = PATIENCE_MS): SoleWindow {
  const changes = createListeners<void>();
  let standing: WindowStanding = 'waiting';
  let admitted = false;
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  let welcome = () => {};
  const live = new Promise<void>((resolve) => {
    welcome = resolve;
  });

  const become = (next: WindowStanding) => {
    if (standing === next) return;
    standing = next;
    changes.call();
  };

  const hold = async () => {
    admitted = true;
    const { pending = [] } = await locks.query();
    // Windows opened at the same moment queue up, and the newest of them stands last.
    if (pending.some((request) => request.name === name)) become('elsewhere');
    if (standing === 'elsewhere') return;
    become('live');
    welcome();
    await released;
  };

  return {
    get: () => standing,
    subscribe: changes.add,
    enter() {
      const calls = new BroadcastChannel(name);
      calls.onmessage = () => {
        if (admitted) become('elsewhere');
      };
      const patience = new AbortController();
      locks.request(name, { signal: patience.signal }, hold).catch(() => {
        // Another window has lost its patience with this one.
        if (!patience.signal.aborted) become('elsewhere');
      });
      setTimeout(() => {
        if (admitted) return;
        patience.abort();
        locks.request(name, { steal: true }, hold).catch(() => become('elsewhere'));
      }, patienceMs);
      calls.postMessage('the next window is here');
      return live;
    },
    async leave() {
      await pendingDone();
      release();
    },
  };
}

// A page on plain http from another machine has no locks. It keeps its session to itself as well.
const locks = globalThis.navigator?.locks;

export const soleWindow: SoleWindow = locks ? createSoleWindow('rozerivu-window', locks) : onlyWindow;
