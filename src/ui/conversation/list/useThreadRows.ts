/*
 * Gathers what a thread's rows depend on into one record and has threadList build the rows from
 * it, handing it the last result to work from.
 */
import { useMemo, useState } from 'react';
import { useMidnightRefresh } from '../../hooks/useMidnightRefresh';
import { useSameRecord } from '../../hooks/useSameRecord';
import { useConnectionWait } from '../../message/connectionWait';
import type { ThreadRow } from '../../message/threadRows';
import type { MediaSendInFlight } from '../../message/unsentRows';
import type { ThreadScreenProps } from '../threadTypes';
import { latchTransfers, type ThreadList, threadList } from './threadListRows';

const NOTHING: ReadonlySet<string> = new Set();

/** The rows of the thread, newest first; the very same list while nothing in them changed. */
export function useThreadRows(
  screen: ThreadScreenProps,
  upload: MediaSendInFlight | null,
  sendKey: string,
): readonly ThreadRow[] {
  const { messages, selfUserId, hasMore, hasMoreNewer, fileTransfers, callEvents } = screen;
  const { privateReplies, pendingSends } = screen;
  const overrides = screen.secret?.pendingOverrides;
  const waiting = useConnectionWait();
  const today = useMidnightRefresh();

  const [held, setHeld] = useState(NOTHING);
  const latched = latchTransfers(held, fileTransfers);
  // Setting state while rendering makes React render again at once. It settles only because
  // latchTransfers returns `held` itself when nothing changed; an equal copy would loop.
  if (latched !== held) setHeld(latched);

  // This record is the memo's only changing dependency, so whatever threadList reads must be in
  // it.
  const input = useSameRecord({
    messages,
    selfUserId,
    hasMore,
    hasMoreNewer,
    fileTransfers,
    callEvents,
    privateReplies,
    pendingSends,
    latched,
    overrides,
    waiting,
    upload,
    sendKey,
    today,
  });
  // Only saves work: the rows are the same without it.
  const [memory] = useState<{ last: ThreadList | null }>(() => ({ last: null }));
  return useMemo(() => {
    memory.last = threadList(input, memory.last);
    return memory.last.rows;
  }, [memory, input]);
}
