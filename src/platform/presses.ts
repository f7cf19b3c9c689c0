/** Longer than the pause within a double tap, and shorter than it takes to read anything. */
export const READ_FIRST_MS = 500;

/** Whoever holds a finger down for longer does something else. */
const LONGEST_PRESS_MS = 300;

export interface Spot {
  readonly x: number;
  readonly y: number;
}

/** What somebody did: a press of a finger or a mouse, its end, or a key. */
interface Act {
  readonly at: number;
  /** All that lay under it; null for back, which is meant for whatever lies on top. */
  readonly path: readonly EventTarget[] | null;
  /** Of a finger or a mouse. */
  readonly spot: Spot | null;
}

let newest: Act = { at: Number.NEGATIVE_INFINITY, path: [], spot: null };
let lastBegan = 0;
let lastEnded = 0;
let installed = false;

/** This and what follows is known from the first `notePresses` on. */
export const newestAct = () => newest;

/** When the newest press of a finger or a mouse began. */
export const newestPressBegan = () => lastBegan;

/** Whether a press is on its way, from the touch to what it does. */
export const isPressing = () => lastBegan > lastEnded && performance.now() - lastBegan < LONGEST_PRESS_MS;

export function notePresses(): void {
  if (installed || typeof window === 'undefined') return;
  installed = true;
  const note = (path: Act['path'], spot: Act['spot']) => {
    newest = { at: performance.now(), path, spot };
  };
  const onPointer = (event: PointerEvent) => {
    if (event.type === 'pointerdown') lastBegan = event.timeStamp;
    note(event.composedPath(), { x: event.clientX, y: event.clientY });
  };
  const onKey = (event: KeyboardEvent) => note(event.key === 'Escape' ? null : event.composedPath(), null);
  const onEnd = ({ timeStamp }: Event) => {
    lastEnded = timeStamp;
  };
  window.addEventListener('pointerdown', onPointer, true);
  window.addEventListener('pointerup', onPointer, true);
  window.addEventListener('keydown', onKey, true);
  window.addEventListener('keyup', onKey, true);
  window.addEventListener('click', onEnd, true);
  window.addEventListener('pointercancel', onEnd, true);
}

/** The keyboard and a screen reader press what they have named, wherever it stands. */
export const isOfPointer = (event: MouseEvent) =>
  event.type !== 'click' || Boolean((event as PointerEvent).pointerType);

/** Lets none of the presses through to what lies within `target` that are refused. Gives the function that ends this. */
export function refusePresses(
  target: Window | HTMLElement,
  isRefused: (event: MouseEvent) => boolean,
): () => void {
  notePresses();
  const judge = (event: Event) => {
    if (!isRefused(event as MouseEvent)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const ending = new AbortController();
  for (const kind of ['mousedown', 'click']) {
    target.addEventListener(kind, judge, { capture: true, signal: ending.signal });
  }
  return () => ending.abort();
}

/**
 * Keeps a view, given by its ref, from presses that began before it was there, or less than `afterMs` later. The
 * browser sends the end of a touch to whatever lies under the finger by then. Gives the function that ends this.
 */
export function refuseEarlyPresses(view: unknown, afterMs: number): () => void {
  if (!(view instanceof HTMLElement)) return () => {};
  const from = performance.now() + afterMs;
  // A click without a pointer begins where it ends.
  return refusePresses(view, (event) => (isOfPointer(event) ? lastBegan : event.timeStamp) < from);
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
