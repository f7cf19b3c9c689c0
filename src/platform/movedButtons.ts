import { afterNextPicture } from './nextPicture';
import { isOfPointer, newestPressBegan, READ_FIRST_MS, refusePresses } from './presses';

/** Pushed no further than this, a button is still the one that was aimed at. */
const STILL_PX = 8;
/** As long as a finger is on its way: it was meant for what stood there when it set out. */
const AIMED_MS = 300;
/** Whoever scrolls is told of it more often. */
const SCROLLING_MS = 100;

interface Place {
  readonly box: DOMRect;
  readonly since: number;
  /** Where the button came from by itself. */
  readonly before?: Place | undefined;
}

/**
 * For a button that does nothing but open something: a press that was meant for it reaches it where it has gone. The
 * others may send or answer something, and are read first.
 */
export const onlyOpens: object = { dataSet: { opens: 'only' } };

const doesOnlyOpen = (button: HTMLElement) => button.dataset.opens === 'only';
const heldFor = (button: HTMLElement) => (doesOnlyOpen(button) ? AIMED_MS : READ_FIRST_MS);

const placeAt = (place: Place | undefined, time: number): Place | undefined =>
  place && place.since > time ? placeAt(place.before, time) : place;

const holds = ({ left, right, top, bottom }: DOMRect, { clientX: x, clientY: y }: MouseEvent) =>
  x >= left && x < right && y >= top && y < bottom;

/**
 * Keeps the buttons within a view, given by its ref, from presses that were meant for what stood there before: one that
 * came to its place by itself takes none until it could be read there. All others are pressed at once. It is
 * reckoned once a picture, and only after something in the view has changed. Gives the function that ends this.
 */
export const holdMovedButtons = (view: unknown): (() => void) =>
  view instanceof HTMLElement ? holdWithin(view) : () => {};

function holdWithin(view: HTMLElement): () => void {
  let places = new Map<HTMLElement, Place>();
  let hasChanged = false;
  let scrolledAt = Number.NEGATIVE_INFINITY;

  function look(): void {
    const isScrolling = performance.now() - scrolledAt < SCROLLING_MS;
    // The first ones take nobody's place.
    note(places.size > 0 && !isScrolling);
  }

  /** Notes where the buttons stand, and holds those that came there by themselves. */
  function note(byThemselves: boolean): void {
    hasChanged = false;
    const now = performance.now();
    const moved: HTMLElement[] = [];
    const next = new Map<HTMLElement, Place>();
    for (const button of view.querySelectorAll<HTMLElement>('[tabindex]')) {
      const box = button.getBoundingClientRect();
      const last = places.get(button);
      if (last && Math.hypot(box.x - last.box.x, box.y - last.box.y) <= STILL_PX) {
        next.set(button, last);
      } else if (byThemselves) {
        // No finger has been on its way for longer.
        const before = last && last.since <= now - AIMED_MS ? { ...last, before: undefined } : last;
        next.set(button, { box, since: now, before });
        moved.push(button);
      } else next.set(button, { box, since: last?.since ?? Number.NEGATIVE_INFINITY });
    }
    places = next;
    for (const button of moved) hold(button, now);
  }

  /** A touch doesn't even begin on it, so that there is no long press either. */
  function hold(button: HTMLElement, since: number): void {
    button.style.pointerEvents = 'none';
    setTimeout(() => {
      // One that has moved again is still held.
      if ((places.get(button)?.since ?? since) === since) button.style.pointerEvents = '';
    }, heldFor(button));
  }

  function isRefused(event: MouseEvent): boolean {
    if (!isOfPointer(event)) return false;
    if (hasChanged) look();
    const began = newestPressBegan();
    const button = event.target instanceof Element && event.target.closest<HTMLElement>('[tabindex]');
    const place = button && places.get(button);
    // The press may have begun before its button was held. One that is held lets it through to what lies behind.
    if (place && began >= place.since + heldFor(button)) return false;
    const meant = event.type === 'click' ? heldFrom(event, began - AIMED_MS) : undefined;
    if (meant && doesOnlyOpen(meant)) meant.click();
    return Boolean(place || meant);
  }

  /** The button that stood under the finger at that time, if it has moved since or is still held. */
  function heldFrom(event: MouseEvent, time: number): HTMLElement | undefined {
    // Of those that lie on one another, the last one is on top.
    return [...places].findLast(([button, place]) => {
      const then = placeAt(place, time);
      return then && (then !== place || button.style.pointerEvents) && holds(then.box, event);
    })?.[0];
  }

  const changes = new MutationObserver(() => {
    if (hasChanged) return;
    hasChanged = true;
    // By then the browser has reckoned all places itself, and held still what it can.
    afterNextPicture(() => hasChanged && look());
  });
  changes.observe(view, { childList: true, characterData: true, subtree: true });
  // What comes and goes above the list takes room from it.
  const sizes = new ResizeObserver(look);
  sizes.observe(view);

  const letAll = refusePresses(view, isRefused);
  const ending = new AbortController();
  const heard = { capture: true, signal: ending.signal };
  // Where a finger scrolls them, or the window that slides in takes them, nothing moves by itself.
  const concerns = ({ target }: Event) =>
    target instanceof Node && (target.contains(view) || view.contains(target));
  const onScroll = (event: Event) => {
    if (concerns(event)) scrolledAt = event.timeStamp;
  };
  const onSettled = (event: Event) => {
    if (!hasChanged && concerns(event)) note(false);
  };
  window.addEventListener('scroll', onScroll, { ...heard, passive: true });
  window.addEventListener('scrollend', onSettled, heard);
  window.addEventListener('animationend', onSettled, heard);
  return () => {
    letAll();
    ending.abort();
    changes.disconnect();
    sizes.disconnect();
  };
}
