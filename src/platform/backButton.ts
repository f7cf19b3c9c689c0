import { nextTask } from './nextTask';

/** Gives true when it did something, and then the press goes no further. */
type BackHandler = () => boolean;

export interface BackButton {
  /** The newest handler is asked first. */
  onPress(handler: BackHandler): () => void;
}

// Escape and the browser's own back are one press. Both travel as the release of Escape, since an open Modal
// closes on that and then stops it: so the topmost modal always comes before the layers below.

const handlers = new Set<{ handler: BackHandler }>();
const dispatch = () => [...handlers].reverse().some(({ handler }) => handler());

/** So many presses in a row stay in the app: more than it has layers to close. */
const GUARDS = 12;

/** Escape, and keys that may be the browser's own, such as those for back, are none to the browser. */
const isTouch = ({ key, altKey, ctrlKey, metaKey }: KeyboardEvent) =>
  key !== 'Escape' && !altKey && !ctrlKey && !metaKey;

let installed = false;

function install() {
  if (installed || typeof window === 'undefined') return;
  installed = true;

  let pressed: KeyboardEvent | null = null;
  let passedModals = false;
  let handled = false;
  // On its way down, since the toolkit's fields keep the keys that are pressed in them.
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key === 'Escape') pressed = event;
    },
    true,
  );
  window.addEventListener('keyup', (event) => {
    if (event.key !== 'Escape') return;
    passedModals = true;
    // A field that used Escape for itself, or an input method that closed its list, has said so by now.
    const ours = !event.isTrusted || (pressed && !pressed.defaultPrevented && !pressed.isComposing);
    pressed = null;
    handled = ours ? dispatch() : false;
  });

  /** False when nobody took it. */
  const press = () => {
    passedModals = false;
    document.dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape', bubbles: true }));
    return !passedModals || handled;
  };

  // Going back leaves such an entry for the one before it, which is the same page. All are laid down ahead: a quick
  // second press comes before the page could add another, and the browser's own button passes over a page that adds
  // any without having been touched since the last press.
  const guardsHere = () => Number(history.state?.backGuard ?? 0);
  let left = 0;
  let leaving = false;
  const guard = () => {
    leaving = false;
    for (left = guardsHere(); left < GUARDS; ) history.pushState({ backGuard: ++left }, '');
  };
  const leave = () => {
    leaving = left > 0;
    history.go(-left || -1);
  };
  // A reload comes back to the guards of the page before, and others laid down without a touch would be passed over.
  left = guardsHere();
  if (left === 0) guard();
  window.addEventListener('popstate', async () => {
    const before = left;
    left = guardsHere();
    if (leaving) return leave();
    for (let presses = before - left; presses > 0; presses--) {
      if (!press()) return leave();
      // What it closed has to be gone for the next one.
      await nextTask();
    }
    if (left === 0) guard();
  });
  // Where nothing lay before this page we are still here, unguarded, so that one more press closes the app.
  // Whoever goes on using it instead is guarded again.
  window.addEventListener('pointerdown', guard, true);
  window.addEventListener('keydown', (event) => isTouch(event) && guard(), true);
}

// After a reload each of them takes a press, whether or not anything is open yet.
if (typeof history !== 'undefined' && history.state?.backGuard) install();

export const backButton: BackButton = {
  onPress(handler) {
    install();
    const entry = { handler };
    handlers.add(entry);
    return () => {
      handlers.delete(entry);
    };
  },
};
