import { useCallback, useEffect, useState } from 'react';
import { systemClock } from '../../platform/clock';
import { useLatest } from '../../state/hooks/useLatest';
import type { HistoryLoad } from './threadTypes';

export const HISTORY_TIMEOUT_MS = 5000;
/** How many requests may follow the first before the wait has failed. */
export const HISTORY_RETRIES = 1;

/**
 * Waits for an answer that the caller has already asked for, and asks again when it doesn't come. An answer
 * counts however late it is. `retry` starts the wait over; it doesn't ask at once itself.
 */
export function useAskAgain(
  id: string,
  answered: boolean,
  ask: (id: string) => void,
): { readonly load: HistoryLoad; readonly retry: () => void } {
  const [failedId, setFailedId] = useState<string | null>(null);
  const [round, setRound] = useState(0);
  const latestAsk = useLatest(ask);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each round is a wait of its own
  useEffect(() => {
    if (answered) return;
    let asked = 0;
    const wait = () => systemClock.setTimer(HISTORY_TIMEOUT_MS, onSilence);
    const onSilence = () => {
      if (asked === HISTORY_RETRIES) {
        setFailedId(id);
        return;
      }
      asked++;
      latestAsk.current(id);
      cancel = wait();
    };
    let cancel = wait();
    return () => {
      cancel();
      setFailedId(null);
    };
  }, [id, answered, round, latestAsk]);
  const retry = useCallback(() => setRound((last) => last + 1), []);
  return { load: answered ? 'ready' : failedId === id ? 'failed' : 'loading', retry };
}
