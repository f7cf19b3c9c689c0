import { useEffect, useState } from 'react';
import { useMounted } from '../../../state/hooks/useMounted';
import type { SecretIdentity } from '../types';
import { showsCapability } from './runText';

/** The screen that started this device's run. */
let owner: object | null = null;

function cancelUnseen(controller: SecretIdentity['controller']): void {
  if (showsCapability(controller.get().run)) controller.cancelRun();
}

/**
 * Starts runs that are cancelled when their screen closes, if they still show a code: no code stays valid that nobody
 * looks at. If another screen starts a run, the run belongs to that screen.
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
