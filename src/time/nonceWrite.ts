import type { Clock } from '../platform/clock';
import { randomUuid } from '../platform/random';
import { createStore, patch, type Readable } from '../state/store';
import { createInFlight, type Flight, type InFlight } from './inFlight';
import type { RefusedAsks } from './timeGateway';

export const NO_ANSWER =
  'No answer from the server yet. It may still have saved — check before trying again.';

export interface ConfirmedWrites extends Flight {
  /** How many writes the server has confirmed. */
  readonly done: number;
}

export interface NonceWrite extends Readable<ConfirmedWrites> {
  /** Draws a nonce for `send` to put into the frame. A write still under way is given up. */
  start(frameType: string, send: (nonce: string) => void): void;
  /** Takes the nonces that the server has echoed; true when the write under way is among them. */
  confirm(applied: readonly string[] | undefined): boolean;
  clearError(): void;
  dispose(): void;
}

interface Hosts {
  readonly gateway: RefusedAsks;
  readonly clock: Pick<Clock, 'setTimer'>;
  readonly newNonce?: () => string;
  /** The write was refused, or nobody answered. */
  readonly onFailure?: (error: string) => void;
}

/** One write at a time that the server confirms by echoing its nonce. */
export function createNonceWrite({ gateway, clock, newNonce = randomUuid, onFailure }: Hosts): NonceWrite {
  const store = createStore<ConfirmedWrites>({ busy: false, error: null, done: 0 });
  let pending: { readonly nonce: string; readonly flight: InFlight; readonly leave: () => void } | null =
    null;

  function letGo(): void {
    const ended = pending;
    pending = null;
    ended?.leave();
    ended?.flight.dispose();
  }

  function hear(flight: InFlight): void {
    const { busy, error } = flight.get();
    if (busy || pending?.flight !== flight) return;
    const failure = error ?? NO_ANSWER;
    letGo();
    patch(store, { busy: false, error: failure });
    onFailure?.(failure);
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    start(frameType, send) {
      letGo();
      const nonce = newNonce();
      const flight = createInFlight(gateway, clock, frameType, nonce);
      flight.start();
      pending = { nonce, flight, leave: flight.subscribe(() => hear(flight)) };
      patch(store, { busy: true, error: null });
      send(nonce);
    },
    confirm(applied) {
      if (!pending || !applied?.includes(pending.nonce)) return false;
      letGo();
      patch(store, { busy: false, done: store.get().done + 1 });
      return true;
    },
    clearError: () => patch(store, { error: null }),
    dispose() {
      letGo();
      patch(store, { busy: false });
    },
  };
}
