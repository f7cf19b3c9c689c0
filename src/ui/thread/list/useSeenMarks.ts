import { useEffect, useState } from 'react';
import { systemClock } from '../../../platform/clock';
import type { SeenByMember } from '../threadAuthors';
import { useConversationFields } from '../threadContext';
import { type ThreadRow, threadRowKey } from './threadRow';

/** Within this time, people who read along have seen a new message. */
const READ_ALONG_MS = 2000;
const NOBODY: readonly SeenByMember[] = [];

/**
 * Who has read up to which message, so that the list doesn't jump with every new message and each reader. In a chat of
 * two people, an own new message changes the marks only for a moment if the other reads along: they stay meanwhile. In a
 * group or channel, the newest message has a place for its readers from the start.
 */
export function useSeenMarks(rows: readonly ThreadRow[]) {
  const now = useConversationFields(({ selfUserId, people, history }) => {
    const newest = history.messages.at(-1);
    return {
      seenBy: people.seenBy,
      seenByAt: people.seenByAt,
      newestId: newest?.id,
      newestTs: newest?.ts ?? Number.POSITIVE_INFINITY,
      isOwn: newest?.fromUserId === selfUserId,
      isRoom: people.senderAuthor !== undefined,
    };
  });
  const [shown, setShown] = useState(now);
  const waits = !now.isRoom && now.isOwn && now.newestTs > shown.newestTs && now.seenByAt !== now.newestId;
  if (!waits && shown !== now) setShown(now);
  useEffect(
    () => (waits ? systemClock.setTimer(READ_ALONG_MS, () => setShown(now)) : undefined),
    [waits, now],
  );
  // A failed text stays below all others until the person decides about it.
  const newest = rows.find((row) =>
    row.kind === 'pending' ? row.item.status !== 'failed' : row.kind === 'msg',
  );
  if (!now.isRoom || !newest) return waits ? shown : now;
  const seenByAt = threadRowKey(newest);
  return { seenByAt, seenBy: seenByAt === now.seenByAt ? now.seenBy : NOBODY };
}
