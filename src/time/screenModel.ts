import { type Readable, sameFields } from '../state/store';
import { subscribeToAll } from '../state/subscribeToAll';
import type { InFlight } from './inFlight';

/** The state and the actions of a screen, without React. */
export interface ScreenModel<T> extends Readable<T> {
  /** Requests missing records while the screen is open; returns the function that ends this. */
  open(): () => void;
}

/** What a screen has going on while it is open, such as requests for missing records. */
interface WhileOpen extends Pick<Readable<unknown>, 'subscribe'> {
  /** Called when the screen opens, and after each change of what it reads. */
  follow(): void;
  stop(): void;
}

interface Parts<I extends object, T> {
  readonly sources: readonly Pick<Readable<unknown>, 'subscribe'>[];
  /** All inputs of the view; while none of its fields changes, `get` returns the same object. */
  readonly read: () => I;
  readonly view: (read: I) => T;
  readonly whileOpen?: readonly WhileOpen[];
  /** Runs when the model is opened and after each change of a source. */
  readonly follow?: () => void;
  /** Follows what is pressed on the screen. */
  readonly flight?: InFlight;
}

const nothing = () => {};

export function createScreenModel<I extends object, T>(parts: Parts<I, T>): ScreenModel<T> {
  const { sources, read, view, whileOpen = [], follow = nothing, flight } = parts;
  const subscribe = subscribeToAll(...sources, ...whileOpen, ...(flight ? [flight] : []));
  const followAll = () => {
    for (const one of whileOpen) one.follow();
    follow();
  };
  let last: { readonly read: I; readonly view: T } | undefined;
  return {
    get() {
      const now = read();
      if (!last || !sameFields(now, last.read)) last = { read: now, view: view(now) };
      return last.view;
    },
    subscribe,
    open() {
      const hide = flight?.show();
      const leave = subscribe(followAll);
      followAll();
      return () => {
        leave();
        for (const one of whileOpen) one.stop();
        hide?.();
      };
    },
  };
}
