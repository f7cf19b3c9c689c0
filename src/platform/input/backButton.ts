import { nextTask } from '../nextTask';

/** Gives true when it did something, and then the press goes no further. */
type BackHandler = () => boolean;

interface BackButton {
  /** The newest handler is asked first. */
  onPress(handler: BackHandler): () => void;
}

// Escape and the browser's own back are one press. Both travel as the release of Escape, since an open Modal
// closes on that and then stops it: so the topmost modal always comes before the layers below.

const handlers = new Set<{ handler: BackHandler }>();
const dispatch = () => [...handlers].reverse().some(({ handler }) => handler());

/** How many presses in a row stay in the app: more than it has layers to close. */
const GUARDS = 12;

/** Whether the browser counts the key as a touch of the page, unlike Escape and keys that may be its own. */
const isTouch = ({ key, altKey, ctrlKey, metaKey }: KeyboardEvent) =>
  key !== 'Escape' && !altKey && !ctrlKey && !metaKey;

let installed = false;

function install() {
  if (installed || typeof window === 'undefined') return;
  installed = true;

  let pressed: KeyboardEvent | null = null;
  let passedModals = false;
  let handled = false;
  // Heard on its way down, since text fields stop the event on its way up.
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

  /** Passes a press on as the release of Escape; false when nothing has handled it. */
  const press = () => {
    passedModals = false;
    document.dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape', bubbles: true }));
    return !passedModals || handled;
  };

  // Guards are history entries of this same page, so that going back only leads to the one before. All are added ahead:
  // a quick second press comes before the page could add another, and the browser's back button skips the entries that
  // a page adds without having been touched since the last press.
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
  // After a reload the guards are still there, and new ones, added without a touch, would be skipped.
  left = guardsHere();
  if (left === 0) guard();
  window.addEventListener('popstate', async () => {
    const before = left;
    left = guardsHere();
    if (leaving) return leave();
    for (let presses = before - left; presses > 0; presses--) {
      if (!press()) return leave();
      // What this press has closed must be gone before the next one.
      await nextTask();
    }
    if (left === 0) guard();
  });
  // If the history holds nothing before this page, the page is still open, but without guards: one more press closes
  // the app. Going on using it sets them again.
  window.addEventListener('pointerdown', guard, true);
  window.addEventListener('keydown', (event) => isTouch(event) && guard(), true);
}

// After a reload the guards are still in the history, and each takes a press, whether or not anything is open yet.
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
