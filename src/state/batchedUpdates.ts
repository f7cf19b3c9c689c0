// What arrives in one go is drawn in one go: screens are told of it just before the next picture, however many
// frames came until then. All others hear at once, and so do screens of what the person does. A press that is on its
// way comes first, and finds what it was meant for.
import { beforeNextPicture } from '../platform/nextPicture';
import { isPressing, notePresses } from '../platform/presses';

type Listener = () => void;
type Subscribe = (listener: Listener) => () => void;

let isArriving = false;
const due = new Set<Listener>();

function tellScreens(): void {
  if (isPressing()) {
    beforeNextPicture(tellScreens);
    return;
  }
  const told = [...due];
  due.clear();
  for (const tell of told) tell();
}

/** Runs what handles something that came from outside. */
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

/** The same subscription for a screen; one and the same function each time. */
export function oncePerPicture(subscribe: Subscribe): Subscribe {
  let own = forScreens.get(subscribe);
  if (!own) {
    own = (listener) => {
      notePresses();
      const tell = () => {
        if (!isArriving) return listener();
        if (due.size === 0) beforeNextPicture(tellScreens);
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
