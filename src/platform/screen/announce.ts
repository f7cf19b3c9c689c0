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
