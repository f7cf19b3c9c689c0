import type { Clock } from '../platform/clock';
import { createStore, type Readable } from '../state/store';
import type { RefusedAsks } from './timeGateway';
import { SCHEDULE_LOAD_TIMEOUT_MS } from './waitLimit';

export interface Flight {
  readonly busy: boolean;
  /** Why the server refused, in its own words. */
  readonly error: string | null;
}

export interface InFlight extends Readable<Flight> {
  /** To be called right before the frame is sent. */
  start(): void;
  /** The write has taken effect. */
  settle(): void;
  clearError(): void;
  dispose(): void;
}

const IDLE: Flight = { busy: false, error: null };
const nothing = () => {};

/**
 * Follows one write of a row or a sheet until its effect shows, the server refuses it, or nothing came for long
 * enough; the end of the wait says nothing by itself. `key` is the record that the write is about.
 */
export function createInFlight(
  gateway: RefusedAsks,
  clock: Pick<Clock, 'setTimer'>,
  frameType: string,
  key?: string,
): InFlight {
  const store = createStore<Flight>(IDLE, (a, b) => a.busy === b.busy && a.error === b.error);
  let release = nothing;
  let cancel = nothing;

  const end = (error: string | null) => {
    release();
    release = nothing;
    cancel();
    store.set({ busy: false, error });
  };

  return {
    get: store.get,
    subscribe: store.subscribe,
    start() {
      release();
      if (!store.get().busy) cancel = clock.setTimer(SCHEDULE_LOAD_TIMEOUT_MS, () => end(null));
      release = gateway.communities.claimError(frameType, key, end);
      store.set({ busy: true, error: null });
    },
    settle: () => end(store.get().error),
    clearError: () => store.set({ ...store.get(), error: null }),
    dispose: () => end(null),
  };
}
