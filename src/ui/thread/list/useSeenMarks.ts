import { useEffect, useState } from 'react';
import { systemClock } from '../../../platform/clock';
import { useConversationFields } from '../threadContext';

/** Within this time, people who read along have seen a new message. */
const READ_ALONG_MS = 2000;

/**
 * Who has read up to which message. An own new message changes that only for a moment if the others read along. The
 * marks stay where they are meanwhile: the list would jump up and back with every message.
 */
export function useSeenMarks() {
  const now = useConversationFields(({ selfUserId, people, history }) => {
    const newest = history.messages.at(-1);
    return {
      seenBy: people.seenBy,
      seenByAt: people.seenByAt,
      newestId: newest?.id,
      newestTs: newest?.ts ?? Number.POSITIVE_INFINITY,
      isOwn: newest?.fromUserId === selfUserId,
    };
  });
  const [shown, setShown] = useState(now);
  const waits = now.isOwn && now.newestTs > shown.newestTs && now.seenByAt !== now.newestId;
  if (!waits && shown !== now) setShown(now);
  useEffect(
    () => (waits ? systemClock.setTimer(READ_ALONG_MS, () => setShown(now)) : undefined),
    [waits, now],
  );
  return waits ? shown : now;
}
