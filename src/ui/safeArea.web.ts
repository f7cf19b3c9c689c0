import { createListeners } from '../platform/listeners';
import { useStore } from '../state/hooks/useStore';

/** The strips at the edges of the screen that belong to the system (notch, gesture bar). */
export interface SafeInsets {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

const SIDES = ['top', 'right', 'bottom', 'left'] as const;

let insets: SafeInsets | undefined;

/** Style sheets know the insets, scripts do not: an element that is padded by them tells. */
function measure(): SafeInsets {
  const probe = document.createElement('div');
  const sides = SIDES.map((side) => `env(safe-area-inset-${side}, 0px)`);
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

const listeners = createListeners<void>();

function remeasure(): void {
  const next = measure();
  if (insets && SIDES.every((side) => next[side] === insets?.[side])) return;
  insets = next;
  listeners.call();
}

function read(): SafeInsets {
  if (!insets) {
    insets = measure();
    // For good: the screen may turn while all that shows the insets is asleep.
    window.addEventListener('resize', remeasure);
  }
  return insets;
}

const safeInsets = { get: read, subscribe: listeners.add };

export const useSafeInsets = (): SafeInsets => useStore(safeInsets);
