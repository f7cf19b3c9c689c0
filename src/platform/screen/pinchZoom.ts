const scale = () => window.visualViewport?.scale ?? 1;

/** Fingers that make the page small again often stop just short of its usual size. */
export const isEnlarged = () => scale() > 1.1;

/** Gives the page its usual size again after two fingers have enlarged it. */
export function endPinchZoom(): void {
  const viewport = document.querySelector<HTMLMetaElement>('meta[name="viewport"]');
  if (!viewport || scale() === 1) return;
  const { content } = viewport;
  // Chromium returns to the initial scale whenever that changes, even there and back at once. A new maximum doesn't
  // move it.
  viewport.content = `${content}, initial-scale=1.01`;
  viewport.content = content;
}

/**
 * For a window whose picture people may enlarge with two fingers, by which the browser enlarges the whole page. The
 * returned function, for when the window closes, gives the page its usual size again, unless it was enlarged before.
 */
export function watchPinchZoom(): () => void {
  const wasEnlarged = isEnlarged();
  return () => {
    if (!wasEnlarged) endPinchZoom();
  };
}
