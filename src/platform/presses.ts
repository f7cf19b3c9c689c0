/** Longer than the pause within a double tap, and shorter than it takes to read anything. */
export const READ_FIRST_MS = 500;

/** Whoever holds a finger down for longer does something else. */
const LONGEST_PRESS_MS = 300;

let lastBegan = 0;
let lastEnded = 0;
let installed = false;

/** When the newest press of a finger or a mouse began; it is known from the first `notePresses` on. */
export const newestPressBegan = () => lastBegan;

/** Whether a press is on its way, from the touch to what it does; known from the first `notePresses` on. */
export const isPressing = () => lastBegan > lastEnded && performance.now() - lastBegan < LONGEST_PRESS_MS;

export function notePresses(): void {
  if (installed || typeof window === 'undefined') return;
  installed = true;
  window.addEventListener(
    'pointerdown',
    ({ timeStamp }) => {
      lastBegan = timeStamp;
    },
    true,
  );
  const onEnd = ({ timeStamp }: Event) => {
    lastEnded = timeStamp;
  };
  window.addEventListener('click', onEnd, true);
  window.addEventListener('pointercancel', onEnd, true);
}

/**
 * Keeps a view, given by its ref, from presses that began before it was there, or less than `afterMs` later. The
 * browser sends the end of a touch to whatever lies under the finger by then. Gives the function that ends this.
 */
export function refuseEarlyPresses(view: unknown, afterMs: number): () => void {
  if (!(view instanceof HTMLElement)) return () => {};
  notePresses();
  const from = performance.now() + afterMs;
  const judge = (event: MouseEvent) => {
    // A click by the keyboard or a screen reader has no pointer, and begins where it ends.
    const ofPointer = event.type === 'mousedown' || Boolean((event as PointerEvent).pointerType);
    if ((ofPointer ? lastBegan : event.timeStamp) >= from) return;
    event.preventDefault();
    event.stopPropagation();
  };
  view.addEventListener('mousedown', judge, true);
  view.addEventListener('click', judge, true);
  return () => {
    view.removeEventListener('mousedown', judge, true);
    view.removeEventListener('click', judge, true);
  };
}

/** For what has just got the focus: whoever pressed a key twice, or still holds it, meant what had the focus before. */
export function refuseEarlyKeys(button: HTMLElement): void {
  const from = performance.now() + READ_FIRST_MS;
  const ending = new AbortController();
  const judge = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    if (!event.repeat && performance.now() >= from) {
      ending.abort();
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  };
  button.addEventListener('keydown', judge, { capture: true, signal: ending.signal });
  button.addEventListener('blur', () => ending.abort(), { signal: ending.signal });
}

/** Tells each time that somebody presses or writes something within a view, given by its ref, until it is ended. */
export function onUse(view: unknown, used: () => void): () => void {
  if (!(view instanceof HTMLElement)) return () => {};
  const kinds = ['click', 'keydown', 'input'];
  for (const kind of kinds) view.addEventListener(kind, used, true);
  return () => {
    for (const kind of kinds) view.removeEventListener(kind, used, true);
  };
}
