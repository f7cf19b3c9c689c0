import { useCallback, useEffect, useState } from 'react';
import { systemClock } from '../../platform/clock';
import { useLatest } from './useLatest';

const HISTORY_TIMEOUT_MS = 5000;
/** How many requests may follow the first before the wait has failed. */
const HISTORY_RETRIES = 1;

export type HistoryLoad = 'loading' | 'ready' | 'failed';

interface Wait {
  readonly load: HistoryLoad;
  /** Asks at once, and starts the wait over. */
  readonly retry: () => void;
}

/**
 * Waits for an answer that the caller has already asked for, and asks again when it doesn't come. An answer
 * counts however late it is. Another `subject` is another wait.
 */
export function useAskAgain(subject: unknown, answered: boolean, ask: () => void): Wait {
  const [failed, setFailed] = useState<{ readonly subject: unknown } | null>(null);
  const [round, setRound] = useState(0);
  const latestAsk = useLatest(ask);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each round is a wait of its own
  useEffect(() => {
    if (answered) return;
    let asked = 0;
    const wait = () => systemClock.setTimer(HISTORY_TIMEOUT_MS, onSilence);
    const onSilence = () => {
      if (asked === HISTORY_RETRIES) {
        setFailed({ subject });
        return;
      }
      asked++;
      latestAsk.current();
      cancel = wait();
    };
    let cancel = wait();
    return () => {
      cancel();
      setFailed(null);
    };
  }, [subject, answered, round, latestAsk]);
  const retry = useCallback(() => {
    latestAsk.current();
    setRound((last) => last + 1);
  }, [latestAsk]);
  return { load: answered ? 'ready' : failed?.subject === subject ? 'failed' : 'loading', retry };
}
