import { useState, useSyncExternalStore } from 'react';
import { afterNextPaint } from '../../platform/nextPaint';

function createFrame() {
  let isShown = false;
  return {
    get: () => isShown,
    subscribe(listener: () => void) {
      if (!isShown) {
        afterNextPaint(() => {
          isShown = true;
          listener();
        });
      }
      return () => {};
    },
  };
}

/**
 * False until the component has been on the screen once: its outline shows at once, and what takes longer to draw
 * follows in one go. With a deferred render, buttons would be visible for a while before they take a press.
 */
export function useFrameFirst(): boolean {
  const [{ subscribe, get }] = useState(createFrame);
  return useSyncExternalStore(subscribe, get);
}
