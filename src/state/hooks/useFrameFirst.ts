import { useState, useSyncExternalStore } from 'react';
import { afterNextPicture } from '../../platform/nextPicture';

function createFrame() {
  let isShown = false;
  return {
    get: () => isShown,
    subscribe(listener: () => void) {
      if (!isShown) {
        afterNextPicture(() => {
          isShown = true;
          listener();
        });
      }
      return () => {};
    },
  };
}

/**
 * False until a component's frame is on the screen, so that it stands at once and what takes longer fills it. That
 * comes in one go: with a deferred drawing, the buttons would be seen a while before they take a press.
 */
export function useFrameFirst(): boolean {
  const [{ subscribe, get }] = useState(createFrame);
  return useSyncExternalStore(subscribe, get);
}
