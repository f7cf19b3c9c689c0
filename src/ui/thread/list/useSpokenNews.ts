import { useEffect } from 'react';
import { announce } from '../../../platform/screen/announce';
import { previewKindOfMessage, previewLine } from '../../../vocabulary/chat/previews';
import type { Conversation } from '../conversation';
import { authorOf } from '../threadAuthors';

/** Has a screen reader announce what others write in the open conversation, since no notification does. */
export function useSpokenNews({ history, people, selfUserId, subscribe }: Conversation): void {
  useEffect(() => {
    const isPresent = () => history.isLoaded && !history.hasMoreNewer;
    let wasPresent = isPresent();
    let heardUpTo = history.messages.at(-1)?.ts ?? 0;
    return subscribe(() => {
      const isNews = wasPresent && isPresent();
      wasPresent = isPresent();
      // A secret message has neither text nor author until it has been opened.
      const newest = history.messages.findLast(({ sealed }) => !isNews || !sealed?.unopened);
      if (!newest || newest.ts <= heardUpTo) return;
      heardUpTo = newest.ts;
      if (!isNews || newest.fromUserId === selfUserId || newest.sealed?.system) return;
      if (people.blockedIds.has(newest.fromUserId)) return;
      const { name } = authorOf(people, newest);
      const line = previewLine(newest.body, previewKindOfMessage(newest), name);
      if (line) announce(line);
    });
  }, [history, people, selfUserId, subscribe]);
}
