import { Signal } from '../../state/signal';
import { apiOf, createStore, type Readable } from '../../state/store';
import type { ConversationSummary, MuteEntry } from '../../vocabulary/people/people';
import type { Send } from '../line/sentFrames';
import type { PendingChanges } from '../pendingChanges';
import { peopleFrames, type secretThreads as threadsOfFriends } from '../people/frames';
import type { ReadBy } from '../readers';
import { createSynchroniser, type Handlers } from '../synchroniser';
import type { conversationSends } from './sends';

/** The phone's muted conversations: when each mute ends, by conversation id. */
export interface MuteStore extends Readable<ReadonlyMap<string, number>> {
  /** Replaces all mutes. */
  applyAll(mutes: readonly MuteEntry[]): void;
  /** Sets the end of one mute; a time in the past removes it. */
  applyOne(convoId: string, mutedUntil: number): void;
}

export interface ConversationSyncOptions {
  readonly send: Send<typeof conversationSends>;
  readonly pendingChanges: PendingChanges;
  readonly mutes?: MuteStore | undefined;
}

/** Keeps no mutes; for callers that supply no store. */
const NO_MUTES: MuteStore = {
  ...createStore<ReadonlyMap<string, number>>(new Map()),
  applyAll() {},
  applyOne() {},
};

/** The list of conversations, and the mutes that all devices of the account share. */
export function createConversationSync({ send, pendingChanges, mutes = NO_MUTES }: ConversationSyncOptions) {
  const signal = new Signal();
  let list: readonly ConversationSummary[] | null = null;
  /** As the server lists them. The code of the secret chats loads later, and keeps them from then on. */
  let secretThreads: ReadBy<typeof threadsOfFriends> | undefined;
  const setList = (next: typeof list, secret?: typeof secretThreads) => {
    if (next === list) return;
    list = next;
    secretThreads = secret;
    signal.changed();
  };
  const hide = (convoId: string, hidden: boolean) =>
    void send({ type: 'conversation-hide', convoId, hidden });

  const keepOwnMutes = () => {
    for (const { convoId, mutedUntil } of pendingChanges.of('conversation-mute'))
      mutes.applyOne(convoId, mutedUntil);
  };
  const ways = [mutes.subscribe(() => signal.changed()), pendingChanges.subscribe(keepOwnMutes)];

  const handlers: Handlers<typeof peopleFrames> = {
    'conversation-list'(frame) {
      setList(frame.conversations, frame.secretThreads ?? secretThreads);
      if (!frame.mutes) return;
      mutes.applyAll(frame.mutes);
      keepOwnMutes();
    },
    'conversation-muted'({ convoId, mutedUntil }) {
      mutes.applyOne(convoId, mutedUntil);
      keepOwnMutes();
    },
  };

  const api = apiOf(
    signal,
    {
      hideConvo: (convoId: string) => hide(convoId, true),
      unhideConvo: (convoId: string) => hide(convoId, false),
      /** Mutes the conversation on all devices of the account. */
      mute(convoId: string, mutedUntil: number) {
        mutes.applyOne(convoId, mutedUntil);
        send({ type: 'conversation-mute', convoId, mutedUntil });
      },
    },
    () => ({ list, secretThreads, mutes: mutes.get() }),
  );

  return createSynchroniser({
    api,
    frames: peopleFrames,
    handlers,
    reset: () => setList(null),
    dispose() {
      for (const leave of ways) leave();
    },
  });
}
