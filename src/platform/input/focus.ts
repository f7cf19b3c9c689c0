import { isInView } from '../screen/isInView';
import { isHandheld } from '../screen/orientation';
import { READ_FIRST_MS } from './presses';

const REACHED_BY_TAB = ':is(a[href], button, input, textarea, [tabindex]):not(:disabled, [tabindex="-1"])';

/** Also known to the styles in `index.html`. */
const TYPED_ON_SCREEN = 'data-typed-on-screen';

const opensKeyboard = (element: Element | null) => element?.matches('input, textarea') === true;

/** Keeps Tab within the element: after its last stop comes the first. */
function goRound(event: KeyboardEvent): void {
  if (event.key !== 'Tab' || event.defaultPrevented) return;
  const root = event.currentTarget as HTMLElement;
  const stops = [...root.querySelectorAll<HTMLElement>(REACHED_BY_TAB)].filter((stop) =>
    stop.checkVisibility({ visibilityProperty: true }),
  );
  const [first, last] = [stops[0], stops.at(-1)];
  const at = document.activeElement;
  // Right after opening, the focus is on the whole window or its content.
  const isAtStart = at === first || at === root || (first && at?.contains(first));
  if (event.shiftKey ? !isAtStart : at !== last) return;
  event.preventDefault();
  (event.shiftKey ? last : first)?.focus();
}

/** Has Tab and Shift+Tab go round in a window, given by its ref. */
export function goRoundIn(view: unknown): () => void {
  if (!(view instanceof HTMLElement)) return () => {};
  view.addEventListener('keydown', goRound);
  return () => view.removeEventListener('keydown', goRound);
}

/** The browser gives a disabled button no focus. `aria-disabled` goes on telling that it can't be pressed. */
const makeFocusable = (button: Element) => button.removeAttribute('disabled');

/** Lets a view take the focus that is no control. It gets no outline: that tells which control a key would press. */
function acceptFocus(view: HTMLElement): void {
  view.tabIndex = -1;
  view.style.outline = 'none';
}

/** Moves the screen reader, and the keyboard, to a view given by its ref. */
export function focusView(view: unknown): void {
  if (!(view instanceof HTMLElement)) return;
  if (view.tabIndex < 0 && !view.hasAttribute('tabindex')) acceptFocus(view);
  view.focus();
}

/**
 * For the whole app: a button keeps the focus while it is disabled, such as "Next" at the last picture, or one whose work is
 * running. Otherwise, the keyboard and the screen reader would start again at the top of the page, also after a sheet that
 * opens meanwhile.
 */
export function keepFocusOnDisabled(): void {
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    // A focus that goes elsewhere in the same moment was moved there on purpose.
    if (relatedTarget || !(target instanceof HTMLButtonElement && target.disabled)) return;
    makeFocusable(target);
    target.focus({ preventScroll: true });
  });
}

/**
 * For the whole app: a keyboard on the screen sends keys, too. The browser would take its person for one who goes by Tab,
 * and outline whatever gets the focus back. Those keys have no `code`; nor have the ones of some tools that press keys for
 * people who can't, mostly on computers.
 */
export function outlineForRealKeys(): void {
  const judge = ({ code, key }: KeyboardEvent) =>
    document.documentElement.toggleAttribute(TYPED_ON_SCREEN, !code && key !== 'Tab');
  if (isHandheld()) window.addEventListener('keydown', judge, true);
}

/** Whether the last key came from a keyboard on the screen. */
export const typesOnScreen = (): boolean => document.documentElement.hasAttribute(TYPED_ON_SCREEN);

interface HeldFocus {
  /** Tab doesn't lead out of the view either. */
  readonly closed: boolean;
  /** What had the focus when the view was opened: by now a field within the view may have taken it. */
  readonly before: unknown;
}

/**
 * For a button that has just received the focus: a key pressed twice, or still held down, was meant for what had the
 * focus before.
 */
function refuseEarlyKeys(button: HTMLElement): void {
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

/** Called when a view goes: gives the focus back to what had it before the view came, unless that is a text field. */
export function returnFocus(before: unknown, view?: Element): void {
  // Nothing had the focus before.
  if (!(before instanceof HTMLElement) || before === document.body || opensKeyboard(before)) return;
  // react-native-web does the same for its windows a moment later, and would scroll there.
  if (document.activeElement === document.body) before.focus({ preventScroll: true });
  // What the view covered may still be hidden until all is drawn.
  queueMicrotask(() => {
    const at = document.activeElement;
    // A focus that is elsewhere by now was moved there on purpose, but not one on all that is around the element.
    const isLost = at === null || at.contains(before) || view?.contains(at) === true;
    if (!isLost || !before.isConnected) return;
    makeFocusable(before);
    before.focus({ preventScroll: true });
    refuseEarlyKeys(before);
  });
}

/** Called when a window has opened, with what had the focus before. Returns the function that gives the focus back. */
export function rememberOpener(before: unknown): () => void {
  // A sheet that makes way for this window takes the pressed button along, and has just given the focus back itself.
  const opener = before instanceof Element && before.isConnected ? before : document.activeElement;
  return () => returnFocus(opener);
}

/**
 * Moves the keyboard and the screen reader into a view, given by its ref, that lies over others. Returns the function
 * that gives them back.
 */
export function holdFocus(view: unknown, { closed, before }: HeldFocus): () => void {
  if (!(view instanceof HTMLElement)) return () => {};
  const disinherit = inheritFocus(view, view);
  if (!view.contains(document.activeElement)) view.focus({ preventScroll: true });
  const stopGoingRound = closed ? goRoundIn(view) : undefined;
  return () => {
    disinherit();
    stopGoingRound?.();
    returnFocus(before, view);
  };
}

/**
 * For a bar, given by its ref, that shows for a while beside other content: when it goes with the focus, that returns to
 * where it came from.
 */
export function borrowFocus(bar: unknown): () => void {
  if (!(bar instanceof HTMLElement)) return () => {};
  let before: unknown = null;
  const remember = ({ relatedTarget }: FocusEvent) => {
    if (relatedTarget instanceof Element && !bar.contains(relatedTarget)) before = relatedTarget;
  };
  bar.addEventListener('focusin', remember);
  return () => {
    bar.removeEventListener('focusin', remember);
    returnFocus(before, bar);
  };
}

/**
 * Has the screen reader go on at a view, given by its ref, to which the person has asked to go. A text field keeps the
 * focus, and with it the keyboard.
 */
export function readFrom(view: unknown): void {
  // The sheet that led here gives the focus back first.
  queueMicrotask(() => {
    if (view instanceof HTMLElement && !opensKeyboard(document.activeElement)) {
      view.focus({ preventScroll: true });
    }
  });
}

/**
 * Calls `move` when the focused element disappears from a view: the keyboard and the screen reader would start again at
 * the top of the page. The range it gets is empty, and stands where the element was.
 */
function whenFocusIsLost(view: HTMLElement, move: (place: Range) => void): () => void {
  let at: Element | null = null;
  /** Holds the focused element, and shrinks to its place once it is gone. */
  const place = document.createRange();
  const remember = () => {
    at = view.contains(document.activeElement) ? document.activeElement : null;
    if (at) place.selectNode(at);
  };
  remember();
  view.addEventListener('focusin', remember);
  const changes = new MutationObserver(() => {
    if (at?.isConnected !== false) return;
    at = null;
    if (document.activeElement === document.body) move(place);
  });
  changes.observe(view, { childList: true, subtree: true });
  return () => {
    view.removeEventListener('focusin', remember);
    changes.disconnect();
  };
}

/** By view: the element that takes the focus when it is lost there. */
const heirs = new WeakMap<Node, HTMLElement>();

/** A node and all that it stands in, from the inside out. */
const lineOf = (node: Node | null): Node[] => (node ? [node, ...lineOf(node.parentNode)] : []);

/**
 * When the focused element disappears from a view, `heir` takes the focus, or the heir of a view within this one. If a
 * whole view with an heir disappears from a list of them, the one after it comes first. Both are given by their refs.
 */
export function inheritFocus(view: unknown, heir: unknown): () => void {
  if (!(view instanceof HTMLElement && heir instanceof HTMLElement)) return () => {};
  if (!opensKeyboard(heir)) acceptFocus(heir);
  heirs.set(view, heir);
  const stop = whenFocusIsLost(view, ({ startContainer, startOffset }) => {
    const { childNodes } = startContainer;
    const near = [childNodes[startOffset], childNodes[startOffset - 1], ...lineOf(startContainer)];
    const nearest = near.find((place) => place && heirs.has(place));
    if (nearest) heirs.get(nearest)?.focus({ preventScroll: true });
  });
  return () => {
    heirs.delete(view);
    stop();
  };
}

/**
 * For a list, given by its ref: when the focused element disappears from it, such as with a deleted message, the one
 * before it takes the focus.
 */
export function keepPlace(list: unknown): () => void {
  if (!(list instanceof HTMLElement)) return () => {};
  return whenFocusIsLost(list, (place) => {
    const stops = [...list.querySelectorAll<HTMLElement>(REACHED_BY_TAB)];
    const heir = stops.findLast((stop) => place.comparePoint(stop, 0) < 0) ?? stops[0];
    // A row that was scrolled far away disappears, too, and by then the person is reading elsewhere.
    if (!heir || !isInView(heir, list)) return;
    heir.focus({ preventScroll: true });
    refuseEarlyKeys(heir);
  });
}

/** Tells whether anything in a view, given by its ref, can be reached by Tab, now and after each change. */
export function watchStops(view: unknown, tell: (hasStops: boolean) => void): () => void {
  if (!(view instanceof HTMLElement)) return () => {};
  const look = () => tell(view.querySelector(REACHED_BY_TAB) !== null);
  look();
  const changes = new MutationObserver(look);
  changes.observe(view, { childList: true, subtree: true });
  return () => changes.disconnect();
}

/** Whether a view, given by its ref, has the focus or contains what has it. */
export const hasFocus = (view: unknown): boolean =>
  view instanceof HTMLElement && view.contains(document.activeElement);

/** What has the focus, for `holdFocus` and `returnFocus`. */
export const focused = (): unknown => document.activeElement;

/** What has the focus, by the id that it will have again when its view comes back. */
export const focusedId = (): string | undefined => document.activeElement?.id || undefined;

/** Gives the focus back, unless something else has it by now. */
export function restoreFocus(id: string): void {
  if (document.activeElement === document.body) document.getElementById(id)?.focus({ preventScroll: true });
}

/** Scrolls no further than it takes to show a view, given by its ref. */
export function bringIntoView(view: unknown): void {
  if (view instanceof HTMLElement) view.scrollIntoView({ block: 'nearest' });
}
