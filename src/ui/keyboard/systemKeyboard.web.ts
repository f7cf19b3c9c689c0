import { typesOnScreen } from '../../platform/input/focus';
import type { InputHandle, KeyboardHost } from './host';

// In browsers that shrink the page for the keyboard, it covers nothing and the height stays 0. Others lay the keyboard
// over the page and only shrink the visual viewport.
const viewport = window.visualViewport;
/** Smaller changes of height come from the browser's address bar. */
const LEAST_KEYBOARD = 100;

function covered(): number {
  if (!viewport) return 0;
  const height = window.innerHeight - viewport.height * viewport.scale;
  return height >= LEAST_KEYBOARD ? height : 0;
}

const isTextInput = (element: Element | null): element is HTMLElement =>
  element instanceof HTMLTextAreaElement ||
  element instanceof HTMLInputElement ||
  (element instanceof HTMLElement && element.isContentEditable);

const focusedInput = () => (isTextInput(document.activeElement) ? document.activeElement : null);

function onHeight(listener: () => void) {
  viewport?.addEventListener('resize', listener);
  return () => viewport?.removeEventListener('resize', listener);
}

/** Calls the listener when the keyboard opens or closes, but not while its height changes. */
function onVisible(listener: (height: number) => void) {
  let last = covered();
  return onHeight(() => {
    const height = covered();
    if (height > 0 !== last > 0) listener(height);
    last = height;
  });
}

export const systemKeyboard: KeyboardHost = {
  needsRestore: false,
  height: () => -covered(),
  onHeight,
  isVisible: () => covered() > 0,
  dismiss: () => focusedInput()?.blur(),
  onShown: (listener) => onVisible((height) => height > 0 && listener(height)),
  onHidden: (listener) => onVisible((height) => height === 0 && listener()),
  focusedInput,
  focus: (input: InputHandle) => (input as HTMLElement).focus(),
  blur: (input: InputHandle) => (input as HTMLElement).blur(),
};

/** With an open keyboard, the page has less than this share of the screen's height. */
const MOST_OVER_KEYBOARD = 0.75;

/**
 * For a window that has opened, with what had the focus before. If that is a field whose keyboard the person had closed, it
 * loses the focus: react-native-web would give it back as the window closes, and the keyboard would open. Beside a real
 * keyboard, none does, and the person goes on typing.
 */
export function keepKeyboardClosed(before: unknown): void {
  const isClosed = typesOnScreen() && window.innerHeight > MOST_OVER_KEYBOARD * screen.height;
  if (isClosed && focusedInput() === before) systemKeyboard.dismiss();
}
