/** Does one piece of work after another. A failure concerns its caller alone: the next one runs all the same. */
export function createMutex(): <T>(work: () => T | Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const done = last.then(work);
    last = done.catch(() => {});
    return done;
  };
}

/** The same for each key by itself. */
export function createMutexes(): <T>(key: string, work: () => T | Promise<T>) => Promise<T> {
  const mutexes = new Map<string, ReturnType<typeof createMutex>>();
  return (key, work) => {
    const inTurn = mutexes.get(key) ?? createMutex();
    mutexes.set(key, inTurn);
    return inTurn(work);
  };
}

/** How long to wait for a turn: a page that the system has frozen during its own never ends it. */
const PATIENCE_MS = 2000;

/** Does work of the same name one after another, whether a page or the service worker does it. */
export async function withLock<T>(name: string, work: () => Promise<T>): Promise<T> {
  // Where there are no locks, there is no service worker either.
  const locks = globalThis.navigator?.locks;
  if (!locks) return work();
  let hasBegun = false;
  const begin = () => {
    hasBegun = true;
    return work();
  };
  try {
    return await locks.request(name, { signal: AbortSignal.timeout(PATIENCE_MS) }, begin);
  } catch (error) {
    if (hasBegun) throw error;
    return work();
  }
}
