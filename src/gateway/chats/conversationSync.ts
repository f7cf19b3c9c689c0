import { Signal } from '../../state/signal';
import { apiOf, createStore, type Readable } from '../../state/store';
import type { ConversationSummary, MuteEntry } from '../../vocabulary/people/people';
import type { OutboxEntry } from '../contracts';
import { connectionFrames } from '../line/frames';
import type { Send } from '../line/sentFrames';
import { peopleFrames } from '../people/frames';
import { createSynchroniser, type Handlers } from '../synchroniser';
import type { conversationSends } from './sends';

/** What the phone keeps of the muted conversations: when each mute ends, by the id of the conversation. */
export interface MuteStore extends Readable<ReadonlyMap<string, number>> {
  /** These become all the mutes there are. */
  applyAll(mutes: readonly MuteEntry[]): void;
  /** A time that has passed takes the mute away. */
  applyOne(convoId: string, mutedUntil: number): void;
}

export interface ConversationSyncOptions {
  readonly send: Send<typeof conversationSends>;
  readonly mutes?: MuteStore | undefined;
}

/** For who keeps none. */
const NO_MUTES: MuteStore = {
  ...createStore<ReadonlyMap<string, number>>(new Map()),
  applyAll() {},
  applyOne() {},
};

/** The list of conversations, and the mutes that all devices of the account share. */
export function createConversationSync({ send, mutes = NO_MUTES }: ConversationSyncOptions) {
  const signal = new Signal();
  let list: readonly ConversationSummary[] | null = null;
  const setList = (next: typeof list) => {
    if (next === list) return;
    list = next;
    signal.changed();
  };
  const stopFollowing = mutes.subscribe(() => signal.changed());
  const hide = (convoId: string, hidden: boolean) =>
    void send({ type: 'conversation-hide', convoId, hidden });

  /** Chosen here: the server's list may still be from before them. */
  const ownMutes = new Map<string, number>();
  const applyOwnMutes = () => {
    for (const [convoId, mutedUntil] of ownMutes) mutes.applyOne(convoId, mutedUntil);
  };

  const frames = { ...connectionFrames, ...peopleFrames };
  const handlers: Handlers<typeof frames> = {
    // Those that the server hasn't heard of come back with the outbox.
    'auth-ok': () => ownMutes.clear(),
    'conversation-list'(frame) {
      setList(frame.conversations);
      if (!frame.mutes) return;
      mutes.applyAll(frame.mutes);
      applyOwnMutes();
    },
    'conversation-muted'({ convoId, mutedUntil }) {
      ownMutes.delete(convoId);
      mutes.applyOne(convoId, mutedUntil);
    },
  };

  const api = apiOf(
    signal,
    {
      hideConvo: (convoId: string) => hide(convoId, true),
      unhideConvo: (convoId: string) => hide(convoId, false),
      /** On all devices of the account. */
      mute(convoId: string, mutedUntil: number) {
        ownMutes.set(convoId, mutedUntil);
        mutes.applyOne(convoId, mutedUntil);
        send({ type: 'conversation-mute', convoId, mutedUntil });
      },
    },
    () => ({ list, mutes: mutes.get() }),
  );

  const sync = createSynchroniser({
    api,
    frames,
    handlers,
    reset() {
      setList(null);
      ownMutes.clear();
    },
    dispose: stopFollowing,
  });
  return Object.assign(sync, {
    restoreOutbox(entries: readonly OutboxEntry[]) {
      for (const { msg } of entries) {
        if (msg.type === 'conversation-mute') ownMutes.set(String(msg.convoId), Number(msg.mutedUntil));
      }
      applyOwnMutes();
    },
  });
}
