// What a screen asks of the server, one thing at a time. Every press ends with a word: what was asked for shows, the
// server refuses it, nobody answers, or it isn't sent at all for want of a connection.
import type { CommunityApi } from '../gateway/community/sync';
import { SOON_MS, type SoonIn } from '../gateway/line/sentFrames';
import type { Clock } from '../platform/clock';
import { createStore, patch, type Readable } from '../state/store';
import { SEND_ONCE_ONLINE } from '../vocabulary/chat/pendingRows';
import type { timeSends, workPlaceSends } from './sends';

export const NO_ANSWER =
  'No answer from the server yet. It may still have saved — check before trying again.';

/** What can be followed: any other frame might still go out after the person has read that nothing came of it. */
export type PressType = SoonIn<typeof timeSends & typeof workPlaceSends>;

export interface Press {
  /** The frame that goes out, and the record that it is about: a refusal names both. */
  readonly type: PressType;
  readonly ref?: string;
  readonly send: () => void;
  /** Whether what was asked for shows in what the server says. */
  readonly hasLanded: () => boolean;
  /** Reads anew what would show it: the answer may have been lost with the connection. */
  readonly lookAgain?: () => void;
  /** Not told to a screen that has gone. */
  readonly onLanded?: () => void;
  readonly onFailed?: (error: string) => void;
}

export interface Flight {
  readonly busy: boolean;
  /** Why nothing came of the last press: the server's own words, or that no answer came. */
  readonly error: string | null;
  /** How many presses have landed. */
  readonly done: number;
}

export interface InFlight extends Readable<Flight> {
  /** Sends it and follows it. One that was under way is followed no longer. */
  press(press: Press): void;
  clearError(): void;
  /** To be called when its screen comes; gives back the end. What fails afterwards is told over the screen. */
  show(): () => void;
  /** Lets go of everything without a word. */
  reset(): void;
}

export interface PressGateway {
  readonly communities: Pick<CommunityApi, 'claimError' | 'tellError'>;
  /** Absent where that isn't known: the frame then waits as long as the press does. */
  readonly authed?: boolean;
  subscribe(listener: () => void): () => void;
}

const IDLE: Flight = { busy: false, error: null, done: 0 };
const nothing = () => {};

/** `unanswered`: what is told when no answer comes. The press is followed on, since it may land all the same. */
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
