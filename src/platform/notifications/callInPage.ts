const LOCK = 'rozerivu-call';

let end: (() => void) | null = null;

/** Lets the service worker know of a call that runs in a page. */
export const callInPage = {
  set(runs: boolean): void {
    const locks = globalThis.navigator?.locks;
    if (!locks || runs === (end !== null)) return;
    end?.();
    end = null;
    if (!runs) return;
    const ended = new Promise<void>((resolve) => {
      end = resolve;
    });
    // Shared, so that a window that takes over doesn't wait for the one before it.
    void locks.request(LOCK, { mode: 'shared' }, () => ended);
  },
  async get(): Promise<boolean> {
    const { held } = (await globalThis.navigator?.locks?.query()) ?? {};
    return held?.some(({ name }) => name === LOCK) ?? false;
  },
};
