// Decides what a press is meant for. The screen may change while the finger is on its way, and a busy phone handles the
// press late.
import { isEnlarged } from '../screen/pinchZoom';

/** How long a finger takes to reach the screen. It is meant for what was there when it set out. */
const ON_ITS_WAY_MS = 300;
/** A busy phone may handle a press this late. Meanwhile, the screen may change more than once. */
const LATEST_PRESS_MS = 5000;
/**
 * A press this near to the last one, and this soon after its effect was shown, counts as the second half of a double
 * one, however long it lasts: nobody can have aimed at anything new by then.
 */
const SAME_SPOT_PX = 36;
const SECOND_PRESS_MS = 220;
/** For so long, buttons that appear by themselves ignore presses: nobody can have read them yet. */
export const READ_FIRST_MS = 500;
/** A finger that stays down longer is holding or scrolling, not pressing. */
const LONGEST_PRESS_MS = 300;

/** A selector for everything that can be pressed. */
const BUTTONS = '[tabindex], a, button';

/** Where the buttons of a view were until it changed. */
interface Standing {
  readonly view: HTMLElement;
  readonly until: number;
  readonly places: ReadonlyMap<HTMLElement, DOMRect>;
}

/** The press that began last, of a finger or a mouse. */
let newest = { began: 0, byFinger: false };
let ended = 0;
/** The last press that had an effect, and when that was seen; endless until the next repaint. */
let last = { button: null as HTMLElement | null, x: 0, y: 0, seen: Number.NEGATIVE_INFINITY };
let standings: readonly Standing[] = [];
/** Whether a finger drags something, which may scroll nothing. */
let isDragging = false;
/** Whether a finger scrolls something, or that goes on by itself after a fling. */
let isScrolling = false;

/** Whether a press is under way: the finger has come down, and its click hasn't been dispatched yet. */
export const isPressing = () => newest.began > ended && performance.now() - newest.began < LONGEST_PRESS_MS;

/** Whether the code that calls this runs in the handler of a press or a key, not because of a frame or a timer. */
export const isOwnDoing = () => /^(click|key)/.test(globalThis.event?.type ?? '');

/** False for a click by the keyboard or a screen reader, which always reaches the button that was meant. */
const isOfPointer = (event: MouseEvent) =>
  event.type !== 'click' || Boolean((event as PointerEvent).pointerType);

/** False for what has gone, is hidden, or is behind an open window. */
const canBePressed = (button: HTMLElement) =>
  button.checkVisibility({ visibilityProperty: true }) && !button.closest('[aria-hidden=true]');

function refuse(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** Whether a button is still where it was. Rows that were put back may stand a fraction of a pixel elsewhere. */
const hasStayed = (button: HTMLElement, was: DOMRect | undefined) => {
  const { left, top } = button.getBoundingClientRect();
  return was !== undefined && Math.hypot(left - was.left, top - was.top) < 1;
};

/** Whether a button that has gone was still there at that time. */
const wasThere = (button: HTMLElement, at: number) =>
  standings.some(({ until, places }) => until > at && places.has(button));

/** The button that the person has aimed at, given the one that is there now. Null if it has gone. */
function meantBy(event: MouseEvent, there: HTMLElement | null): HTMLElement | null {
  const { began, byFinger } = newest;
  const { clientX: x, clientY: y, target } = event;
  // The system counts the clicks of a mouse itself, but goes on counting for longer, and counts refused ones too.
  const isSecond =
    (byFinger || event.detail > 1) &&
    began < last.seen + SECOND_PRESS_MS &&
    Math.hypot(x - last.x, y - last.y) < SAME_SPOT_PX;
  if (isSecond) return there === last.button ? there : null;
  if (!byFinger) return there;

  const setOut = began - ON_ITS_WAY_MS;
  // The person expects what their own press has brought, and may press it at once.
  const since = began < last.seen ? setOut : Math.max(setOut, last.seen);
  for (const { view, until, places } of standings) {
    if (until <= since || !view.contains(target as Node)) continue;
    // The last one is on top if buttons overlap.
    const [meant = null] =
      [...places].findLast(
        ([, { left, right, top, bottom }]) => x >= left && x < right && y >= top && y < bottom,
      ) ?? [];
    // If nothing has moved, the browser knows better: a button also takes touches beside it, but none beneath a header.
    if ([there, meant].every((button) => !button || hasStayed(button, places.get(button)))) return there;
    // After accepting a request, the next tap at the same spot is meant for the request that has moved up.
    const isNext = meant && meant === last.button && !meant.isConnected && !wasThere(meant, began);
    if (!isNext) return meant;
  }
  return there;
}

function judge(event: MouseEvent): void {
  if (!isOfPointer(event)) return;
  const there = event.target instanceof Element ? event.target.closest<HTMLElement>(BUTTONS) : null;
  const meant = meantBy(event, there);
  if (meant !== there) refuse(event);
  if (event.type !== 'click' || (meant !== there && !(meant && canBePressed(meant)))) return;
  const press = { button: meant, x: event.clientX, y: event.clientY, seen: Number.POSITIVE_INFINITY };
  last = press;
  requestAnimationFrame(() => {
    press.seen = performance.now();
  });
  if (meant !== there) meant?.click();
}

/**
 * To be called when the browser takes over the fingers, to scroll or to enlarge the page: only a scroll keeps
 * react-native-web from taking them for a long press.
 */
const endPress = () => document.dispatchEvent(new Event('scroll'));

/** Starts to judge presses. To be called once for the whole page, before any view appears. */
export function watchPresses(): void {
  // Captured, so that this comes before all buttons, and because the end of scrolling doesn't bubble.
  const hear = <K extends keyof WindowEventMap>(kind: K, on: (event: WindowEventMap[K]) => void) =>
    window.addEventListener(kind, on, { capture: true, passive: /^touch/.test(kind) });
  hear('pointerdown', ({ timeStamp, pointerType }) => {
    newest = { began: timeStamp, byFinger: pointerType === 'touch' };
    // A touch ends a fling.
    isScrolling = false;
  });
  for (const kind of ['click', 'pointercancel'] as const) {
    hear(kind, ({ timeStamp }) => {
      ended = timeStamp;
    });
  }
  // Not on the window: a press that something stops there has no effect.
  for (const kind of ['mousedown', 'click'] as const) document.addEventListener(kind, judge, true);
  hear('touchmove', (event) => {
    // While Chromium scrolls, it keeps moves back, and may send the last one of a finger only with the next finger.
    if (event.timeStamp < newest.began) {
      event.stopImmediatePropagation();
      return;
    }
    isDragging = true;
    // The person sees what they drag as it is now.
    standings = [];
    // The browser has the fingers. Where they move an enlarged page, no `pointercancel` comes for one that joins them.
    if (isEnlarged() && ended > newest.began) endPress();
  });
  for (const kind of ['touchend', 'touchcancel'] as const) {
    hear(kind, () => {
      isDragging = false;
    });
  }
  // The browser also scrolls by itself, to keep rows in place, and the event of `endPress` scrolls nothing.
  hear('scroll', ({ target }) => {
    isScrolling ||= isDragging && target !== document;
  });
  hear('scrollend', () => {
    isScrolling = false;
  });
  hear('pointercancel', endPress);
}

/** Has to be called just before each change of a view, given by its ref, that moves its buttons by itself. */
export function notePlaces(view: unknown): void {
  if (!(view instanceof HTMLElement) || isScrolling) return;
  // While the window around it slides in, buttons pass places at which nobody has aimed.
  const isArriving = document
    .getAnimations()
    .some(({ effect }) => effect instanceof KeyframeEffect && effect.target?.contains(view));
  if (isArriving) return;
  const until = performance.now();
  const buttons = [...view.querySelectorAll<HTMLElement>(BUTTONS)];
  const places = new Map(buttons.map((button) => [button, button.getBoundingClientRect()]));
  const since = until - ON_ITS_WAY_MS - LATEST_PRESS_MS;
  standings = [...standings.filter((standing) => standing.until > since), { view, until, places }];
}

/**
 * Has a view, given by its ref, ignore presses that began before it appeared, or less than `afterMs` later: the browser
 * sends a click to whatever is under the finger when it lifts. Returns the function that stops this.
 */
export function refuseEarlyPresses(view: unknown, afterMs: number): () => void {
  if (!(view instanceof HTMLElement)) return () => {};
  const from = performance.now() + afterMs;
  const refuseEarly = (event: MouseEvent) => {
    // A click without a pointer has no earlier beginning.
    if ((isOfPointer(event) ? newest.began : event.timeStamp) < from) refuse(event);
  };
  const ending = new AbortController();
  for (const kind of ['mousedown', 'click'] as const) {
    view.addEventListener(kind, refuseEarly, { capture: true, signal: ending.signal });
  }
  return () => ending.abort();
}
