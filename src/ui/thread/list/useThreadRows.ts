import { useMemo, useState } from 'react';
import { useMidnightRefresh } from '../../../state/hooks/useMidnightRefresh';
import { useSameRecord } from '../../../state/hooks/useSameRecord';
import { useConnectionWait } from '../../controls/connectionWait';
import type { ThreadScreenProps } from '../threadTypes';
import { latchTransfers, type ThreadList, threadList } from './listedRows';
import type { ThreadRow } from './timeline';
import type { MediaSendInFlight } from './unsentRows';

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
  if (latched !== held) setHeld(latched);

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
