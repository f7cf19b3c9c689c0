import { isOwnDoing, newestPress } from './newestPress';
import { BUTTONS, buttonOf, isOfFinger, refusePresses } from './unmeantPresses';

/** How long a finger takes to reach the screen. Its tap is meant for what was there when it set out. */
const ON_ITS_WAY_MS = 300;
/** A busy phone may handle a tap this late. Meanwhile, the rows may change more than once. */
const LATEST_TAP_MS = 3000;

/** Where the buttons of a list were until it changed by itself. */
interface Standing {
  readonly until: number;
  readonly places: readonly (readonly [button: HTMLElement, box: DOMRect])[];
}

export interface MovedRows {
  /** Has to be called before each change of the rows. */
  note(): void;
  end(): void;
}

/**
 * Watches a list, given by its ref. A tap just after a change presses the button that was there when the finger set
 * out, wherever that button is now, or nothing if it is gone.
 */
export function followRows(list: unknown): MovedRows {
  if (!(list instanceof HTMLElement)) return { note() {}, end() {} };
  let earlier: readonly Standing[] = [];
  let pressed: HTMLElement | null = null;
  /** Whether the person scrolls the list, or it goes on by itself after a fling. */
  let isScrolling = false;
  /** After a press or while scrolling: the finger sets out anew, and the person sees the rows as they are now. */
  const forget = () => {
    earlier = [];
  };

  /** Whether the window around the list is still sliding in: rows pass places then at which nobody has aimed. */
  const isArriving = () =>
    document
      .getAnimations()
      .some(({ effect }) => effect instanceof KeyframeEffect && effect.target?.contains(list));

  function isRefused(event: MouseEvent): boolean {
    const there = buttonOf(event);
    const setOut = newestPress().began - ON_ITS_WAY_MS;
    const standing = isOfFinger(event) && earlier.find(({ until }) => until > setOut);
    if (standing) {
      const { clientX: x, clientY: y } = event;
      // The last one is on top if buttons overlap.
      const [meant = null] =
        standing.places.findLast(
          ([, { left, right, top, bottom }]) => x >= left && x < right && y >= top && y < bottom,
        ) ?? [];
      // After accepting a request, the next tap at the same spot is meant for the request that has moved up.
      const isNext = meant === pressed && meant?.isConnected === false;
      if (meant !== there && !isNext) {
        if (event.type === 'click') meant?.click();
        return true;
      }
    }
    if (event.type === 'click') {
      pressed = there;
      forget();
    }
    return false;
  }

  const letAll = refusePresses(list, isRefused);
  const ending = new AbortController();
  // Captured, because the scroller lies within the list and the end of its scrolling doesn't bubble.
  const heard = { capture: true, passive: true, signal: ending.signal };
  const onMove = () => {
    isScrolling = true;
    forget();
  };
  const onRest = () => {
    isScrolling = false;
  };
  list.addEventListener('touchmove', onMove, heard);
  // A touch ends a fling, and a list that is too short to scroll reports no end.
  for (const rest of ['scrollend', 'touchstart']) list.addEventListener(rest, onRest, heard);
  return {
    note() {
      if (isOwnDoing() || isScrolling || isArriving()) return;
      const until = performance.now();
      const places = [...list.querySelectorAll<HTMLElement>(BUTTONS)].map(
        (button) => [button, button.getBoundingClientRect()] as const,
      );
      const since = until - ON_ITS_WAY_MS - LATEST_TAP_MS;
      earlier = [...earlier.filter((standing) => standing.until > since), { until, places }];
    },
    end() {
      letAll();
      ending.abort();
    },
  };
}
