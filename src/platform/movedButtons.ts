import { afterNextPicture } from './nextPicture';
import { newestPressBegan, notePresses, READ_FIRST_MS } from './presses';

/** Pushed no further than this, a button is still the one that was aimed at. */
const STILL_PX = 8;
/** Whoever scrolls is told of it more often. */
const SCROLLING_MS = 100;

interface Place {
  readonly x: number;
  readonly y: number;
  readonly since: number;
}

/**
 * Keeps the buttons within a view, given by its ref, from presses that were meant for what stood there before: one that
 * came to its place by itself takes none until it could be read there. All others are pressed at once. It is
 * reckoned once a picture, and only after something in the view has changed. Gives the function that ends this.
 */
export const holdMovedButtons = (view: unknown): (() => void) =>
  view instanceof HTMLElement ? holdWithin(view) : () => {};

function holdWithin(view: HTMLElement): () => void {
  notePresses();
  let places = new Map<Element, Place>();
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
    const next = new Map<Element, Place>();
    for (const button of view.querySelectorAll<HTMLElement>('[tabindex]')) {
      const { x, y } = button.getBoundingClientRect();
      const last = places.get(button);
      if (last && Math.hypot(x - last.x, y - last.y) <= STILL_PX) {
        next.set(button, last);
        continue;
      }
      next.set(button, { x, y, since: byThemselves ? now : (last?.since ?? Number.NEGATIVE_INFINITY) });
      if (byThemselves) moved.push(button);
    }
    places = next;
    if (moved.length > 0) hold(moved, now);
  }

  /** A touch doesn't even begin on them, so that there is no long press either. */
  function hold(moved: readonly HTMLElement[], since: number): void {
    for (const { style } of moved) style.pointerEvents = 'none';
    setTimeout(() => {
      for (const button of moved) {
        // Those that have moved again are still held.
        if ((places.get(button)?.since ?? since) === since) button.style.pointerEvents = '';
      }
    }, READ_FIRST_MS);
  }

  /** For a press that began before its button was held. */
  function judge(event: MouseEvent): void {
    // The keyboard and a screen reader press what they have named, wherever it stands.
    if (event.type === 'click' && !(event as PointerEvent).pointerType) return;
    if (hasChanged) look();
    const button = event.target instanceof Element && event.target.closest('[tabindex]');
    const place = button && places.get(button);
    if (!place || newestPressBegan() >= place.since + READ_FIRST_MS) return;
    event.preventDefault();
    event.stopPropagation();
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

  const ending = new AbortController();
  const heard = { capture: true, signal: ending.signal };
  view.addEventListener('mousedown', judge, heard);
  view.addEventListener('click', judge, heard);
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
    ending.abort();
    changes.disconnect();
    sizes.disconnect();
  };
}
