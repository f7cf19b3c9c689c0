import { useEffect, useState } from 'react';
import { useMounted } from '../../../state/hooks/useMounted';
import type { SecretIdentity } from '../types';
import { showsCapability } from './runText';

/** The screen from which the run of this device was started. */
let owner: object | null = null;

function cancelUnseen(controller: SecretIdentity['controller']): void {
  if (showsCapability(controller.get().run)) controller.cancelRun();
}

/**
 * Starts runs that end with the screen, as long as they show a code: none stays valid that nobody looks at. Another
 * screen that starts one takes it over.
 */
export function useRunOnScreen(controller: SecretIdentity['controller']) {
  const [screen] = useState(() => ({}));
  const mounted = useMounted();
  useEffect(
    () => () => {
      if (owner !== screen) return;
      owner = null;
      cancelUnseen(controller);
    },
    [controller, screen],
  );
  return async <T>(start: () => Promise<T>): Promise<T> => {
    owner = screen;
    const outcome = await start();
    if (!mounted.current && owner === null) cancelUnseen(controller);
    return outcome;
  };
}

export type RunStarter = ReturnType<typeof useRunOnScreen>;
