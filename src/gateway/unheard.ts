// What the person has changed and the server is not known to have: the outbox holds it, over a new start of the app, too.
// Whoever shows or keeps what the server's lists say lays this over them, for a list may be from before the change.
//
// A change is in here until the server has answered a ping that followed it. As it answers in turn, what it says of the
// change has come by then, be it a new list or a refusal, and holds from there on.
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

export function createUnheard() {
  const store = createStore<readonly Frame[]>([], isSame);
  return {
    /** The changes of one type, oldest first. */
    of: <Type extends keyof Changes & string>(type: Type) =>
      store.get().filter((frame) => frame.type === type) as unknown as readonly SentBy<Changes, Type>[],
    subscribe: store.subscribe,
    /** For the outbox. */
    set: store.set,
  };
}

export type Unheard = ReturnType<typeof createUnheard>;
