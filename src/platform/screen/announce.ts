const SPOKEN_MS = 5000;

let region: HTMLElement | null = null;

function liveRegion(): HTMLElement {
  if (region?.isConnected) return region;
  region = document.createElement('div');
  region.setAttribute('aria-live', 'polite');
  region.setAttribute('aria-relevant', 'additions');
  region.style.cssText =
    'position:fixed;width:1px;height:1px;overflow:hidden;clip-path:inset(50%);white-space:nowrap';
  document.body.append(region);
  return region;
}

/** Has a screen reader say the text, after what it is saying. */
export function announce(text: string): void {
  const line = document.createElement('div');
  const place = liveRegion();
  // Screen readers skip a region that is filled as it appears.
  setTimeout(() => {
    line.textContent = text;
    place.append(line);
  }, 50);
  setTimeout(() => line.remove(), SPOKEN_MS);
}

/** Moves the screen reader, and the keyboard, to a view given by its ref. */
export function focusView(view: unknown): void {
  if (!(view instanceof HTMLElement)) return;
  if (view.tabIndex < 0 && !view.hasAttribute('tabindex')) {
    view.tabIndex = -1;
    // An outline tells which control a key would press, and a heading is none.
    view.style.outline = 'none';
  }
  view.focus();
}
