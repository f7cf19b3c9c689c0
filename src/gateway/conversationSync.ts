import type { ConversationSummary, MuteEntry } from '../vocabulary/people';
import type { SendFrame, Synchroniser } from './contracts';
import { dispatcher, type Handlers } from './dispatch';
import { apiOf, createStore } from './store';

type SendMute = (convoId: string, mutedUntil: number) => void;

/** The phone's store of muted conversations. */
export interface MuteSink {
  /** These become all the mutes there are. */
  applyAll(mutes: readonly MuteEntry[]): void;
  applyOne(convoId: string, mutedUntil: number): void;
  /** Takes who reports the mutes made here; gives back how to take it out again. */
  register?(send: SendMute): () => void;
}

export interface ConversationSyncOptions {
  readonly send: SendFrame;
  readonly muteSink?: MuteSink | undefined;
}

/** The list of conversations, and the mutes that all devices of the account share. */
export function createConversationSync(options: ConversationSyncOptions) {
  const { send } = options;
  const store = createStore<{ readonly conversationList: readonly ConversationSummary[] | null }>({
    conversationList: null,
  });
  const hide = (convoId: string, hidden: boolean) =>
    void send({ type: 'conversation-hide', convoId, hidden });
  const setConvoMute: SendMute = (convoId, mutedUntil) =>
    void send({ type: 'conversation-mute', convoId, mutedUntil });
  const unregister = options.muteSink?.register?.(setConvoMute);

  const handlers: Handlers = {
    'conversation-list'(frame: {
      conversations: readonly ConversationSummary[];
      mutes: readonly MuteEntry[];
    }) {
      store.set({ conversationList: frame.conversations });
      options.muteSink?.applyAll(frame.mutes);
    },
    'conversation-muted': (frame: MuteEntry) => options.muteSink?.applyOne(frame.convoId, frame.mutedUntil),
  };

  const api = apiOf(store, {
    hideConvo: (convoId: string) => hide(convoId, true),
    unhideConvo: (convoId: string) => hide(convoId, false),
    setConvoMute,
  });

  return {
    get api() {
      return api();
    },
    handle: dispatcher(handlers),
    reset: () => store.reset(),
    subscribe: store.subscribe,
    dispose: () => unregister?.(),
  } satisfies Synchroniser<unknown>;
}

export type ConversationSync = ReturnType<typeof createConversationSync>;
export type ConversationApi = ConversationSync['api'];
