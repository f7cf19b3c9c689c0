// As something goes that lay over the page or pushed it down, a finger may be on its way to it, or tap it a second time,
// and would press what is there now. Clear plates lie there until it could be read.
import { placeInPage } from './covered';
import { afterNextPicture } from './nextPicture';
import { isOfPointer, newestAct, notePresses, READ_FIRST_MS, refusePresses, type Spot } from './presses';

/** How far from the first tap the second one may land. */
const SAME_SPOT_PX = 36;
/** How long the second one may take. Whoever goes back twice in a row presses there again, too, only later. */
const SECOND_TAP_MS = 300;

/** The newest press was not meant for what lies there. */
let isRefused = false;

/** A button that was pressed takes no further press until it has its answer. */
const isWaiting = (pressed: EventTarget) =>
  pressed instanceof Element && pressed.matches('[aria-disabled=true], [aria-busy=true]');

/**
 * Whether the person has just used the view, or a window over it, or waits for the answer to what they pressed there,
 * and so expects what comes.
 */
function isOwnDoing(view: HTMLElement, place: Element): boolean {
  const { at, path } = newestAct();
  if (path?.includes(view) && path.some(isWaiting)) return true;
  if (performance.now() - at >= READ_FIRST_MS) return false;
  if (path === null || path.includes(view)) return true;
  const used = path[path.indexOf(document.body) - 1];
  // A window that has closed meanwhile lay over it, too.
  return (
    used instanceof Element &&
    used !== place &&
    (!used.isConnected || Boolean(place.compareDocumentPosition(used) & Node.DOCUMENT_POSITION_FOLLOWING))
  );
}

const plates = new Set<HTMLElement>();

/** While a finger is on one of them it may scroll what lies beneath, but not press it, even if it lifts later. */
function letThrough(isTouched: boolean): void {
  for (const plate of plates) plate.style.pointerEvents = isTouched ? 'none' : '';
}

/** Takes all presses there for a moment, but none meant for a window that lies over `place`. */
function layPlate(place: Element, { x, y, width, height }: DOMRectReadOnly, forMs: number): void {
  const plate = document.createElement('div');
  plate.setAttribute('aria-hidden', 'true');
  // As high as the windows are, which cover one another in their order in the page.
  plate.style.cssText = `position:fixed;z-index:9999;left:${x}px;top:${y}px;width:${width}px;height:${height}px`;
  // The focus stays where it is.
  plate.addEventListener('mousedown', (event) => event.preventDefault());
  plate.addEventListener('pointerdown', ({ pointerType }) => {
    isRefused = true;
    if (pointerType === 'touch') letThrough(true);
  });
  for (const end of ['pointerup', 'pointercancel']) plate.addEventListener(end, () => letThrough(false));
  plates.add(plate);
  place.after(plate);
  setTimeout(() => {
    plate.remove();
    plates.delete(plate);
  }, forMs);
}

/** Keeps the second tap from whatever is there by then. */
function layPlateOnSpot(place: Element, { x, y }: Spot, forMs = SECOND_TAP_MS): void {
  const size = 2 * SAME_SPOT_PX;
  layPlate(place, new DOMRectReadOnly(x - SAME_SPOT_PX, y - SAME_SPOT_PX, size, size), forMs);
}

/** Keeps `area` from presses: all of it if the change came by itself, else only where the person has pressed. */
function guard(view: HTMLElement, place: Element, area: () => DOMRectReadOnly): void {
  const { spot } = newestAct();
  if (!isOwnDoing(view, place)) layPlate(place, area(), READ_FIRST_MS);
  else if (spot) layPlateOnSpot(place, spot);
}

/** For a view that lies over others, by its ref; the answer is for when it goes. */
export function guardUncovered(view: unknown): () => void {
  const place = placeInPage(view);
  if (!(place && view instanceof HTMLElement)) return () => {};
  notePresses();
  return () => guard(view, place, () => view.getBoundingClientRect());
}

/** The page down to what stands still at its foot, wherever it begins. The browser shows nothing of the trial. */
function pushedPart(page: HTMLElement): DOMRectReadOnly {
  const { x, y, width, bottom } = page.getBoundingClientRect();
  const isSeen = (button: Element) => {
    const box = button.getBoundingClientRect();
    return button.contains(document.elementFromPoint(box.x + box.width / 2, box.y + box.height / 2));
  };
  const buttons = [...page.querySelectorAll('[tabindex], button, input, textarea')].filter(isSeen);
  const tops = () => buttons.map((button) => button.getBoundingClientRect().top);
  const now = tops();
  const { marginTop } = page.style;
  page.style.marginTop = '1px';
  const then = tops();
  page.style.marginTop = marginTop;
  const lowest = Math.max(y, ...now.filter((top, i) => top !== then[i]));
  const foot = Math.min(bottom, ...now.filter((top) => top > lowest));
  return new DOMRectReadOnly(x, y, width, foot - y);
}

/** For a view above the page, by its ref, that pushes it down as it comes and grows; the answer is for when it goes. */
export function guardPushed(view: unknown): () => void {
  const place = placeInPage(view);
  const page = view instanceof HTMLElement && view.parentElement;
  if (!(place && page)) return () => {};
  notePresses();
  const change = () => guard(view, place, () => pushedPart(page));
  let height = 0;
  const sizes = new ResizeObserver(() => {
    if (view.offsetHeight === height) return;
    height = view.offsetHeight;
    change();
  });
  sizes.observe(view, { box: 'border-box' });
  return () => {
    sizes.disconnect();
    change();
  };
}

/** Watches what comes to the place of a pressed button. The answer tells whether a second tap there is meant for it. */
function watchPlace(button: Element, { clientX: x, clientY: y }: MouseEvent) {
  const until = performance.now() + SECOND_TAP_MS;
  let hasChanged = false;
  const look = () => {
    if (!hasChanged) return;
    hasChanged = false;
    if (button.contains(document.elementFromPoint(x, y))) return;
    stop();
    // Over the windows, too: one may have opened at this press.
    layPlateOnSpot(document.body.lastElementChild!, { x, y }, until - performance.now());
  };
  const changes = new MutationObserver(() => {
    if (!hasChanged) {
      hasChanged = true;
      // By then the browser has reckoned all places itself.
      afterNextPicture(look);
    }
    if (!button.isConnected) look();
  });
  changes.observe(document.body, { childList: true, subtree: true });
  const timer = setTimeout(() => stop(), SECOND_TAP_MS);
  const stop = () => {
    hasChanged = false;
    clearTimeout(timer);
    changes.disconnect();
  };
  /** A tap may come before the next picture does. */
  const isMeant = ({ target, clientX, clientY }: MouseEvent) =>
    !hasChanged || button.contains(target as Node) || Math.hypot(clientX - x, clientY - y) > SAME_SPOT_PX;
  return { isMeant, stop };
}

/**
 * For all of the app: where a pressed button goes, moves or is covered, the second half of a double tap would press what
 * has come into its place. A button that stays takes taps as quickly as they come.
 */
export function guardPressed(): void {
  let last: ReturnType<typeof watchPlace> | undefined;
  const onDown = (event: PointerEvent) => {
    isRefused = last?.isMeant(event) === false;
  };
  // Hears only of clicks that are not refused.
  const onClick = (event: MouseEvent) => {
    if (!isOfPointer(event)) return;
    last?.stop();
    const button = event.target instanceof Element && event.target.closest('[tabindex], a, button');
    last = button ? watchPlace(button, event) : undefined;
  };
  window.addEventListener('pointerdown', onDown, true);
  refusePresses(window, (event) => isRefused && isOfPointer(event));
  window.addEventListener('click', onClick, true);
}
