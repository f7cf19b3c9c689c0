// Changes by the person that the server is not known to have yet. The outbox holds them, even when the app restarts.
// Code that shows or keeps the server's lists applies these changes to them, for a list may be from before the change.
//
// A change stays in here until the server has answered a later ping. The server answers in order, so by then its reply
// to the change, a new list or a refusal, has come, and counts from there on.
import { createStore } from '../state/store';
import type { aiSends } from './ai/sends';
import type { conversationSends, dmSends, groupSends } from './chats/sends';
import type { communitySends, eventSends } from './community/sends';
import type { Frame } from './contracts';
import type { SentBy } from './line/sentFrames';
import type { friendSends } from './people/sends';

type Changes = typeof aiSends &
  typeof communitySends &
  typeof conversationSends &
  typeof dmSends &
  typeof eventSends &
  typeof friendSends &
  typeof groupSends;

const isSame = (a: readonly Frame[], b: readonly Frame[]) =>
  a.length === b.length && a.every((frame, at) => frame === b[at]);

export function createPendingChanges() {
  const store = createStore<readonly Frame[]>([], isSame);
  return {
    /** The changes of one type, oldest first. */
    of: <Type extends keyof Changes & string>(type: Type) =>
      store.get().filter((frame) => frame.type === type) as unknown as readonly SentBy<Changes, Type>[],
    subscribe: store.subscribe,
    /** Called by the outbox alone. */
    set: store.set,
  };
}

export type PendingChanges = ReturnType<typeof createPendingChanges>;
