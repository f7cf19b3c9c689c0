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

/** Only CSS knows the insets, so they are read from the padding of a hidden element. */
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
    // Never removed: the screen may be turned while no component listens.
    window.addEventListener('resize', remeasure);
  }
  return insets;
}

const safeInsets = { get: read, subscribe: listeners.add };

export const useSafeInsets = (): SafeInsets => useStore(safeInsets);
