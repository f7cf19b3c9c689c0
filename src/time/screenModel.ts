import type { Readable } from '../state/store';
import { subscribeToAll } from '../state/subscribeToAll';
import type { InFlight } from './inFlight';

/** What a screen shows and does, without the screen. */
export interface ScreenModel<T> extends Readable<T> {
  /** Asks for what is missing for as long as a screen shows it; gives back the end. It can be opened again. */
  open(): () => void;
}

interface Parts<I extends object, T> {
  readonly sources: readonly Pick<Readable<unknown>, 'subscribe'>[];
  /** Everything that the view is worked out from; it is the very same view while no field of it changes. */
  readonly read: () => I;
  readonly view: (read: I) => T;
  /** Runs when it is opened and after each change of a source. */
  readonly follow?: () => void;
  readonly close?: () => void;
  /** What is pressed on the screen, among the sources. */
  readonly flight?: InFlight;
}

const sameFields = <I extends object>(a: I, b: I) =>
  Object.keys(a).every((key) => Object.is(a[key as keyof I], b[key as keyof I]));

const nothing = () => {};

export function createScreenModel<I extends object, T>(parts: Parts<I, T>): ScreenModel<T> {
  const { read, view, follow = nothing, close = nothing, flight } = parts;
  const subscribe = subscribeToAll(...parts.sources);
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
      const leave = subscribe(follow);
      follow();
      return () => {
        leave();
        close();
        hide?.();
      };
    },
  };
}
