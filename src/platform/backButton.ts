/** Gives true when it did something, and then the press goes no further. */
export type BackHandler = () => boolean;

export interface BackButton {
  /** The newest handler is asked first. */
  onPress(handler: BackHandler): () => void;
}

// Escape and the browser's own back are one press. Both travel as the release of Escape, since an open Modal
// closes on that and then stops it: so the topmost modal always comes before the layers below.

const handlers = new Set<{ handler: BackHandler }>();
const dispatch = () => [...handlers].reverse().some(({ handler }) => handler());

let installed = false;

function install() {
  if (installed || typeof window === 'undefined') return;
  installed = true;

  let pressedHere = false;
  let passedModals = false;
  let handled = false;
  window.addEventListener('keydown', (event) => {
    // A field that used Escape for itself, or an input method that closed its list, has said so.
    if (event.key === 'Escape') pressedHere = !event.defaultPrevented && !event.isComposing;
  });
  window.addEventListener('keyup', (event) => {
    if (event.key !== 'Escape') return;
    passedModals = true;
    const ours = pressedHere || !event.isTrusted;
    pressedHere = false;
    handled = ours && dispatch();
  });

  // Going back leaves this entry for the one before it, which is the same page.
  const guard = () => {
    if (!history.state?.backGuard) history.pushState({ backGuard: true }, '');
  };
  guard();
  window.addEventListener('popstate', (event) => {
    if (event.state?.backGuard) return;
    passedModals = false;
    document.dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape', bubbles: true }));
    if (!passedModals || handled) guard();
    else history.back();
  });
  // Where nothing lay before this page we are still here, unguarded, so that one more press closes the app.
  // Whoever goes on using it instead is guarded again.
  window.addEventListener('pointerdown', guard, true);
  window.addEventListener('keydown', guard, true);
}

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
