import { type ReactNode, startTransition, useEffect, useRef, useState } from 'react';

/** About two screens of a phone. */
const NEAR = '1500px';

function scrollerOf(row: Element): Element | null {
  let element = row.parentElement;
  while (element && getComputedStyle(element).overflowY !== 'auto') element = element.parentElement;
  return element;
}

interface NearRowProps {
  /** About how high the row is. */
  readonly height: number;
  /** What the browser's search and screen readers find in its place until it is drawn. */
  readonly text: string;
  /** Doesn't wait, for a row that is in view from the start or has to be scrolled to. */
  readonly atOnce?: boolean;
  readonly children: ReactNode;
}

/**
 * A row of a long list, drawn when the person scrolls near it. Until then its place looks empty: hundreds of rows
 * at once keep a phone busy for seconds. What was drawn stays.
 */
export function NearRow({ height, text, atOnce = false, children }: NearRowProps) {
  const [isDrawn, setDrawn] = useState(atOnce);
  if (atOnce && !isDrawn) setDrawn(true);
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isDrawn || !place.current) return;
    // On a busy phone, what was seen in several frames comes at once.
    const look = (seen: readonly IntersectionObserverEntry[]) => {
      if (seen.some(({ isIntersecting }) => isIntersecting)) startTransition(() => setDrawn(true));
    };
    const observer = new IntersectionObserver(look, { root: scrollerOf(place.current), rootMargin: NEAR });
    observer.observe(place.current);
    return () => observer.disconnect();
  }, [isDrawn]);
  if (isDrawn) return children;
  return (
    <div ref={place} style={{ height, overflow: 'hidden', color: 'transparent' }}>
      {text}
    </div>
  );
}
