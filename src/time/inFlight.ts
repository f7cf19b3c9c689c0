// Follows the requests of a screen, one at a time, and reports how each ends: its change shows up in the records, the
// server refuses it, no answer comes in time, or there is no connection to send it.
import type { CommunityApi } from '../gateway/community/sync';
import { SOON_MS, type SoonIn } from '../gateway/line/sentFrames';
import type { Clock } from '../platform/clock';
import { createStore, patch, type Readable } from '../state/store';
import { SEND_ONCE_ONLINE } from '../vocabulary/chat/pendingRows';
import type { timeSends, workPlaceSends } from './sends';

export const NO_ANSWER =
  'No answer from the server yet. It may still have saved — check before trying again.';

/** The frames that a press can send: others might still go out after the person has read that the press failed. */
export type PressType = SoonIn<typeof timeSends & typeof workPlaceSends>;

export interface Press {
  /** The type of the frame and the id or nonce that it carries: a refusal names both. */
  readonly type: PressType;
  readonly ref?: string;
  readonly send: () => void;
  /** Whether the change shows in the records that the phone holds. */
  readonly hasLanded: () => boolean;
  /** Requests those records again: the answer may have been lost with the connection. */
  readonly lookAgain?: () => void;
  /** Not called once the screen has closed. */
  readonly onLanded?: () => void;
  readonly onFailed?: (error: string) => void;
}

export interface Flight {
  readonly busy: boolean;
  /** Why the last press failed: the server's own words, or that no answer came. */
  readonly error: string | null;
  /** How many presses have landed. */
  readonly done: number;
}

export interface InFlight extends Readable<Flight> {
  /** Sends the request and follows it; the one before is no longer followed. */
  press(press: Press): void;
  clearError(): void;
  /** To be called when the screen opens; returns the function for its end. Later failures become notices. */
  show(): () => void;
  /** Stops following the request without reporting anything. */
  reset(): void;
}

export interface PressGateway {
  readonly communities: Pick<CommunityApi, 'claimError' | 'tellError'>;
  /** Whether there is a connection. If absent, the frame is sent anyway and may wait for one. */
  readonly authed?: boolean;
  subscribe(listener: () => void): () => void;
}

const IDLE: Flight = { busy: false, error: null, done: 0 };
const nothing = () => {};

/** `unanswered`: the error when no answer comes in time. The press is still followed, since it may land later. */
export function createInFlight(
  gateway: PressGateway,
  clock: Pick<Clock, 'setTimer'>,
  unanswered = NO_ANSWER,
): InFlight {
  const store = createStore(IDLE);
  let isShown = true;
  let letGo = nothing;

  function fail({ onFailed }: Press, error: string): void {
    patch(store, { busy: false, error });
    if (!isShown) gateway.communities.tellError(error);
    onFailed?.(error);
  }

  function follow(press: Press): void {
    const release = gateway.communities.claimError(press.type, press.ref, (error) => {
      letGo();
      fail(press, error);
    });
    const cancel = clock.setTimer(SOON_MS, () => {
      if (!isShown) letGo();
      fail(press, unanswered);
      press.lookAgain?.();
    });
    let { authed } = gateway;
    const leave = gateway.subscribe(() => {
      const isBack = gateway.authed && !authed;
      authed = gateway.authed;
      if (!press.hasLanded()) {
        if (isBack) press.lookAgain?.();
        return;
      }
      letGo();
      store.set({ busy: false, error: null, done: store.get().done + 1 });
      if (isShown) press.onLanded?.();
    });
    letGo = () => {
      letGo = nothing;
      release();
      cancel();
      leave();
    };
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    press(press) {
      if (gateway.authed === false) {
        gateway.communities.tellError(SEND_ONCE_ONLINE);
        return;
      }
      letGo();
      follow(press);
      patch(store, { busy: true, error: null });
      press.send();
    },
    clearError: () => patch(store, { error: null }),
    show() {
      isShown = true;
      return () => {
        isShown = false;
        if (!store.get().busy) letGo();
      };
    },
    reset() {
      letGo();
      store.reset();
    },
  };
}
