import type { LocalMediaStore, MediaStoreStats } from '../../../media/types';
import { createStore, type Readable } from '../../../state/store';

export interface LocalImages extends Readable<MediaStoreStats | null> {
  /** Follows the store; returns the function that stops it. */
  start(): () => void;
}

const sameStats = (a: MediaStoreStats | null, b: MediaStoreStats | null) =>
  a === b || JSON.stringify(a) === JSON.stringify(b);

/** How much media this device keeps for the account; null until the store is ready. */
export function createLocalImages(
  store: Pick<LocalMediaStore, 'ready' | 'stats' | 'subscribe'>,
): LocalImages {
  const { get, set, subscribe } = createStore<MediaStoreStats | null>(null, sameStats);
  const count = () => set(store.stats());
  return {
    get,
    subscribe,
    start() {
      let leave = () => {};
      let ended = false;
      void store.ready.then(() => {
        if (ended) return;
        count();
        leave = store.subscribe(count);
      });
      return () => {
        ended = true;
        leave();
      };
    },
  };
}
