import type { LocalMediaStore, MediaStoreStats } from '../../../media/types';
import { createStore, type Readable } from '../../../state/store';

export interface LocalImages extends Readable<MediaStoreStats | null> {
  /** Gives the function that ends it. */
  start(): () => void;
}

const sameStats = (a: MediaStoreStats | null, b: MediaStoreStats | null) =>
  a === b || JSON.stringify(a) === JSON.stringify(b);

/** What this device keeps of the account's media; null until it is known. */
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
