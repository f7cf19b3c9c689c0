// Presses that the person didn't mean for what received them: the screen has changed under the finger.

import { newestPress, notePresses } from './newestPress';

/** For so long, buttons that appear by themselves ignore presses: nobody can have read them yet. */
export const READ_FIRST_MS = 500;

/**
 * A press this near to the last one, and this soon after it, counts as the second half of a double one, however long it
 * lasts: nobody can have aimed at anything new by then.
 */
const SAME_SPOT_PX = 36;
const SECOND_PRESS_MS = 220;

/** False for a click by the keyboard or a screen reader, which always reaches the button that was meant. */
const isOfPointer = (event: MouseEvent) =>
  event.type !== 'click' || Boolean((event as PointerEvent).pointerType);

export const isOfFinger = (event: MouseEvent) => isOfPointer(event) && newestPress().byFinger;

/** A selector for everything that can be pressed. */
export const BUTTONS = '[tabindex], a, button';

export const buttonOf = ({ target }: Event) =>
  target instanceof Element ? target.closest<HTMLElement>(BUTTONS) : null;

/** Keeps refused presses from everything within `target`. Returns the function that stops this. */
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
 * For the whole app: the second half of a double tap only reaches the button that took the first half, never one that
 * has appeared in its place.
 */
export function refuseSecondTaps(): void {
  let first = { button: null as Element | null, x: 0, y: 0, at: Number.NEGATIVE_INFINITY };
  // The system counts the clicks of a mouse itself, but goes on counting for longer, and counts refused ones too.
  const isSecond = (event: MouseEvent) =>
    (isOfFinger(event) || event.detail > 1) &&
    newestPress().began - first.at < SECOND_PRESS_MS &&
    Math.hypot(event.clientX - first.x, event.clientY - first.y) < SAME_SPOT_PX;
  refusePresses(window, (event) => isSecond(event) && buttonOf(event) !== first.button);
  // Added last, so that refused clicks don't get here.
  const note = (event: MouseEvent) => {
    if (!isOfPointer(event)) return;
    first = { button: buttonOf(event), x: event.clientX, y: event.clientY, at: event.timeStamp };
  };
  window.addEventListener('click', note, true);
}

/**
 * Has a view, given by its ref, ignore presses that began before it appeared, or less than `afterMs` later: the browser
 * sends a click to whatever is under the finger when it lifts. Returns the function that stops this.
 */
export function refuseEarlyPresses(view: unknown, afterMs: number): () => void {
  if (!(view instanceof HTMLElement)) return () => {};
  const from = performance.now() + afterMs;
  // A click without a pointer has no earlier beginning.
  return refusePresses(view, (event) => (isOfPointer(event) ? newestPress().began : event.timeStamp) < from);
}

/**
 * For a button that has just received the focus: a key pressed twice, or still held down, was meant for what had the
 * focus before.
 */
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
