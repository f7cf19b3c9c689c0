// Screen readers of phones pay no heed to `aria-modal`: what lies behind a window has to be hidden from them.

/** The places in the page's body where windows stand that are open. */
const windows = new Set<Element>();
const hidden = new WeakSet<Element>();

/** A browser doesn't hide what has the focus, nor anything around it later on. The window takes the focus soon. */
function leave(place: Element): void {
  const at = document.activeElement;
  if (at instanceof HTMLElement && place.contains(at)) at.blur();
}

/** Leaves the topmost window in reach, and what speaks for all of the app. */
function hideCovered(): void {
  const places = [...document.body.children];
  const top = places.findLast((place) => windows.has(place));
  for (const place of places) {
    const isCovered = top !== undefined && place !== top && !place.matches('[aria-live], script');
    if (!isCovered) {
      if (hidden.delete(place)) place.removeAttribute('aria-hidden');
    } else if (!place.hasAttribute('aria-hidden')) {
      leave(place);
      hidden.add(place);
      place.setAttribute('aria-hidden', 'true');
    }
  }
}

/** What stands in the page's body and holds a view, given by its ref: the app itself, or a window. */
export const placeInPage = (view: unknown): Element | undefined =>
  [...document.body.children].find((child) => child.contains(view as Node));

/** Whether a view, given by its ref, is out of a screen reader's reach. */
export const isCovered = (view: unknown): boolean =>
  view instanceof HTMLElement && view.closest('[aria-hidden=true]') !== null;

/** For a window that opens, by a view in it; the answer is for when it closes. */
export function coverPage(view: unknown): () => void {
  const place = placeInPage(view);
  if (!place) return () => {};
  // By then the focus has mostly moved.
  const change = () => queueMicrotask(hideCovered);
  windows.add(place);
  change();
  return () => {
    windows.delete(place);
    change();
  };
}
