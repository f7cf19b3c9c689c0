import { useEffect } from 'react';
import { announce } from '../../../platform/announce';
import { previewKindOfMessage, previewLine } from '../../../vocabulary/chat/previews';
import type { Conversation } from '../conversation';
import { authorOf } from '../threadAuthors';

/** Has a screen reader say what others write in the open conversation, where no notice tells of it. */
export function useSpokenNews({ history, people, selfUserId, subscribe }: Conversation): void {
  useEffect(() => {
    const look = () => ({
      newest: history.messages.at(-1),
      isPresent: history.isLoaded && !history.hasMoreNewer,
    });
    let before = look();
    return subscribe(() => {
      const { newest, isPresent } = look();
      // Not what the history brings, nor the message that is the last one after a deletion.
      const isNews = before.isPresent && isPresent && newest && newest.ts > (before.newest?.ts ?? 0);
      before = { newest, isPresent };
      if (!isNews || newest.fromUserId === selfUserId || newest.sealed?.system) return;
      if (people.blockedIds.has(newest.fromUserId)) return;
      const { name } = authorOf(people, newest);
      const line = previewLine(newest.body, previewKindOfMessage(newest), name);
      if (line) announce(line);
    });
  }, [history, people, selfUserId, subscribe]);
}
