// Changes that come from outside are drawn together: screens hear of them just before the next repaint, however many
// frames came until then. Other listeners hear at once, and so do screens of what the person does. While a button is
// being pressed, screens wait, so that the press meets what it was meant for.

import { isPressing } from '../platform/input/presses';
import { beforeNextPaint } from '../platform/nextPaint';

type Listener = () => void;
type Subscribe = (listener: Listener) => () => void;

let isArriving = false;
const due = new Set<Listener>();

function tellScreens(): void {
  if (isPressing()) {
    beforeNextPaint(tellScreens);
    return;
  }
  const told = [...due];
  due.clear();
  for (const tell of told) tell();
}

/** Runs the handler of something that came from outside, such as a frame. */
export function arrival<T>(work: () => T): T {
  const before = isArriving;
  isArriving = true;
  try {
    return work();
  } finally {
    isArriving = before;
  }
}

const forScreens = new WeakMap<Subscribe, Subscribe>();

/** A store's `subscribe` for use by screens; the same function each time. */
export function oncePerPaint(subscribe: Subscribe): Subscribe {
  let own = forScreens.get(subscribe);
  if (!own) {
    own = (listener) => {
      const tell = () => {
        if (!isArriving) return listener();
        if (due.size === 0) beforeNextPaint(tellScreens);
        due.add(listener);
      };
      const leave = subscribe(tell);
      return () => {
        leave();
        due.delete(listener);
      };
    };
    forScreens.set(subscribe, own);
  }
  return own;
}
