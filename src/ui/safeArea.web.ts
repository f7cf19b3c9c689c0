import { useSyncExternalStore } from 'react';

/** The strips at the edges of the screen that belong to the system (notch, gesture bar). */
export interface SafeInsets {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

let insets: SafeInsets | undefined;

/** Style sheets know the insets, scripts do not: an element that is padded by them tells. */
function measure(): SafeInsets {
  const probe = document.createElement('div');
  const sides = ['top', 'right', 'bottom', 'left'].map((side) => `env(safe-area-inset-${side}, 0px)`);
  probe.style.cssText = `position:fixed;visibility:hidden;padding:${sides.join(' ')}`;
  document.body.append(probe);
  const style = getComputedStyle(probe);
  const found = {
    top: Number.parseFloat(style.paddingTop),
    right: Number.parseFloat(style.paddingRight),
    bottom: Number.parseFloat(style.paddingBottom),
    left: Number.parseFloat(style.paddingLeft),
  };
  probe.remove();
  return found;
}

function read(): SafeInsets {
  insets ??= measure();
  return insets;
}

function subscribe(changed: () => void): () => void {
  const remeasure = () => {
    const next = measure();
    const last = read();
    if (
      next.top === last.top &&
      next.right === last.right &&
      next.bottom === last.bottom &&
      next.left === last.left
    ) {
      return;
    }
    insets = next;
    changed();
  };
  window.addEventListener('resize', remeasure);
  return () => window.removeEventListener('resize', remeasure);
}

export function useSafeInsets(): SafeInsets {
  return useSyncExternalStore(subscribe, read);
}
