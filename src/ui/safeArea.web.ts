import { createListeners } from '../platform/listeners';
import { useStore } from '../state/hooks/useStore';

/** The strips at the edges of the screen that belong to the system (notch, gesture bar). */
interface SafeInsets {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

const SIDES = ['top', 'right', 'bottom', 'left'] as const;

const inset = (side: string) => `env(safe-area-inset-${side}, 0px)`;

let insets: SafeInsets | undefined;

const listeners = createListeners<void>();

const measure = (probe: HTMLElement): SafeInsets => {
  const style = getComputedStyle(probe);
  return {
    top: Number.parseFloat(style.paddingTop),
    right: Number.parseFloat(style.paddingRight),
    bottom: Number.parseFloat(style.paddingBottom),
    left: Number.parseFloat(style.paddingLeft),
  };
};

/**
 * Only CSS knows the insets, so a hidden element has them as its padding. They change without an event, and later than
 * the size of the page, so the size of that element is watched. It has a width and a height so that its size changes
 * also when the phone is turned upside down and two opposite insets swap.
 */
function watch(): SafeInsets {
  const probe = document.createElement('div');
  const padding = SIDES.map(inset).join(' ');
  probe.style.cssText = `position:fixed;visibility:hidden;padding:${padding};width:${inset('right')};height:${inset('bottom')}`;
  document.body.append(probe);
  new ResizeObserver(() => {
    const next = measure(probe);
    if (SIDES.every((side) => next[side] === insets?.[side])) return;
    insets = next;
    listeners.call();
  }).observe(probe, { box: 'border-box' });
  return measure(probe);
}

function read(): SafeInsets {
  insets ??= watch();
  return insets;
}

const safeInsets = { get: read, subscribe: listeners.add };

export const useSafeInsets = (): SafeInsets => useStore(safeInsets);
