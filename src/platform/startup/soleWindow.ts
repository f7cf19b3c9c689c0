// The windows of one browser share one stored session and one outbox, which only one of them can work with.
import { createListeners } from '../listeners';
import { pendingDone } from '../storage/pendingWork';

/**
 * "elsewhere" is final: what a window remembers is old by then, so that only a new start brings it back. One that is
 * "kept-out", since the live window can't be left unasked, has touched nothing yet, and may still insist.
 */
type WindowStanding = 'waiting' | 'live' | 'kept-out' | 'elsewhere';

export interface SoleWindow {
  get(): WindowStanding;
  subscribe(listener: () => void): () => void;
  /** Takes the place of the window that is live. Resolves when this one is. */
  enter(): Promise<void>;
  /** Whether the person must be asked before they leave this window, or another takes its place. */
  stay(isNeeded: boolean): void;
  /** The person wants the window that was kept out. */
  insist(): void;
  /** Resolves when no window is live any more, and none has come back for a while. */
  allGone(): Promise<void>;
  /** Lets the next window in. To be called when nothing here uses the shared session and outbox any more. */
  leave(): Promise<void>;
}

/** For browsers without locks, and systems that run the app only once. */
const onlyWindow: SoleWindow = {
  get: () => 'live',
  subscribe: () => () => {},
  enter: async () => {},
  stay() {},
  insist() {},
  allGone: () => new Promise(() => {}),
  leave: async () => {},
};

/**
 * How long a window may take to finish what it writes, or to start anew. One that hangs or sleeps must not keep the
 * person out.
 */
const PATIENCE_MS = 3000;

/** What windows say to one another. */
type Word = 'the next window is here' | 'the person insists' | 'this window stays';

export function createSoleWindow(name: string, locks: LockManager, patienceMs = PATIENCE_MS): SoleWindow {
  const changes = createListeners<void>();
  let standing: WindowStanding = 'waiting';
  let admitted = false;
  let isNeeded = false;
  let insists = false;
  let say = (_: Word) => {};
  let stopWaiting = () => {};
  /** Gives up this window's place in the queue for the lock. */
  const place = new AbortController();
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

  const askToStay = (event: Event) => {
    if (standing === 'live') event.preventDefault();
  };

  /** Whether a window is live, or waits to be. Those that only wait for all others to go share the lock. */
  const isWanted = async (...states: readonly ('held' | 'pending')[]) => {
    const snapshot = await locks.query();
    return states
      .flatMap((state) => snapshot[state] ?? [])
      .some((lock) => lock.name === name && lock.mode === 'exclusive');
  };

  const hold = async () => {
    admitted = true;
    // Windows opened at the same moment queue up, and the newest of them stands last.
    if (await isWanted('pending')) become('elsewhere');
    if (standing === 'elsewhere') return;
    become('live');
    welcome();
    await released;
  };

  /** Comes in after a while even if the live window doesn't let go. */
  const wait = () => {
    const timer = setTimeout(() => {
      if (admitted) return;
      place.abort();
      locks.request(name, { steal: true }, hold).catch(() => become('elsewhere'));
    }, patienceMs);
    stopWaiting = () => clearTimeout(timer);
  };

  const hear = (word: Word) => {
    if (admitted) {
      if (standing === 'live' && isNeeded && word === 'the next window is here') say('this window stays');
      else if (word !== 'this window stays') become('elsewhere');
    } else if (word === 'this window stays' && !insists) {
      // This window keeps its place in the queue, and comes in when the live one is closed.
      stopWaiting();
      become('kept-out');
    } else if (word === 'the person insists') {
      stopWaiting();
      place.abort();
      become('elsewhere');
    }
  };

  return {
    get: () => standing,
    subscribe: changes.add,
    async enter() {
      // The browser may load the page before the person opens it. Until then it hears other windows, but can't answer.
      if ('prerendering' in document && document.prerendering) {
        await new Promise((open) => document.addEventListener('prerenderingchange', open));
      }
      // A page that was left, and that the browser shows again, has lost its lock, its connection and its database.
      addEventListener('pageshow', ({ persisted }) => persisted && location.reload());
      const channel = new BroadcastChannel(name);
      channel.onmessage = ({ data }) => hear(data);
      say = (word) => channel.postMessage(word);
      locks.request(name, { signal: place.signal }, hold).catch(() => {
        // Another window took the lock by force, since this one was too slow.
        if (!place.signal.aborted) become('elsewhere');
      });
      wait();
      say('the next window is here');
      return live;
    },
    stay(isNeededNow) {
      isNeeded = isNeededNow;
      if (isNeeded) addEventListener('beforeunload', askToStay);
      else removeEventListener('beforeunload', askToStay);
    },
    insist() {
      insists = true;
      become('waiting');
      wait();
      say('the person insists');
    },
    async allGone() {
      do {
        await locks.request(name, { mode: 'shared' }, () => {});
        await new Promise((resolve) => setTimeout(resolve, patienceMs));
      } while (await isWanted('held', 'pending'));
    },
    async leave() {
      await pendingDone();
      release();
    },
  };
}

// A page on plain http from another machine has no locks, and doesn't share its session either.
const locks = globalThis.navigator?.locks;

export const soleWindow: SoleWindow = locks ? createSoleWindow('rozerivu-window', locks) : onlyWindow;
