// Screen readers on phones ignore `aria-modal`, so everything behind an open window is hidden from them here.

/** Children of the body that contain an open window. */
const windows = new Set<Element>();
const hidden = new WeakSet<Element>();

/** Browsers refuse to hide an element that contains the focus. The window takes the focus soon. */
function leave(place: Element): void {
  const at = document.activeElement;
  if (at instanceof HTMLElement && place.contains(at)) at.blur();
}

/** Hides everything but the topmost window and the live regions of the app. */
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

/** The child of the body that contains a view, given by its ref: the app itself or a window. */
const placeInPage = (view: unknown): Element | undefined =>
  [...document.body.children].find((child) => child.contains(view as Node));

/** Whether a view, given by its ref, is hidden from screen readers. */
export const isCovered = (view: unknown): boolean =>
  view instanceof HTMLElement && view.closest('[aria-hidden=true]') !== null;

/** To be called when a window opens, with a view in it. Returns the function to call when the window closes. */
export function coverPage(view: unknown): () => void {
  const place = placeInPage(view);
  if (!place) return () => {};
  // Later, since the focus usually moves in the meantime.
  const change = () => queueMicrotask(hideCovered);
  windows.add(place);
  // Empty stops, by which react-native-web keeps Tab in the window. Screen readers on phones would say nothing there.
  for (const stop of place.querySelectorAll('[role=presentation][tabindex="0"]:empty')) {
    stop.setAttribute('aria-hidden', 'true');
  }
  change();
  return () => {
    windows.delete(place);
    change();
  };
}
