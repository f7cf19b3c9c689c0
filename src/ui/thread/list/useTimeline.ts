import { useMemo, useState } from 'react';
import { useMidnightRefresh } from '../../../state/hooks/useMidnightRefresh';
import { useSameRecord } from '../../../state/hooks/useSameRecord';
import { useUpload } from '../attach/useUpload';
import { useConversationFields } from '../threadContext';
import type { ThreadRow } from './threadRow';
import { latchTransfers, type Timeline, timelineOf } from './timeline';

const NOTHING: ReadonlySet<string> = new Set();

/** The rows of the thread, newest first. The same array while nothing in them has changed. */
export function useTimeline(): readonly ThreadRow[] {
  const listed = useConversationFields(({ selfUserId, history, files, calls, privateReplies, unsent }) => ({
    selfUserId,
    messages: history.messages,
    hasMore: history.hasMore,
    hasMoreNewer: history.hasMoreNewer,
    transfers: files?.transfers,
    calls: calls?.events,
    privateReplies: privateReplies?.replies,
    unsent: unsent.sends,
    wordings: unsent.wordings,
  }));
  const today = useMidnightRefresh();
  const [held, setHeld] = useState(NOTHING);
  const latched = latchTransfers(held, listed.transfers);
  if (latched !== held) setHeld(latched);

  const input = useSameRecord({ ...listed, upload: useUpload(), latched, today });
  // A cache: without it, the rows would be the same.
  const [memory] = useState<{ last: Timeline | null }>(() => ({ last: null }));
  return useMemo(() => {
    memory.last = timelineOf(input, memory.last);
    return memory.last.rows;
  }, [memory, input]);
}
