import { apiOf, createStore, patch } from '../../state/store';
import type { ConversationSummary, MuteEntry } from '../../vocabulary/people/people';
import type { SendFrame } from '../contracts';
import { peopleFrames } from '../people/frames';
import { createSynchroniser, type Handlers } from '../synchroniser';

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
  const store = createStore<{ readonly list: readonly ConversationSummary[] | null }>({
    list: null,
  });
  const hide = (convoId: string, hidden: boolean) =>
    void send({ type: 'conversation-hide', convoId, hidden });
  const setConvoMute: SendMute = (convoId, mutedUntil) =>
    void send({ type: 'conversation-mute', convoId, mutedUntil });
  const unregister = options.muteSink?.register?.(setConvoMute);

  const handlers: Handlers<typeof peopleFrames> = {
    'conversation-list'({ conversations, mutes }) {
      patch(store, { list: conversations });
      if (mutes) options.muteSink?.applyAll(mutes);
    },
    'conversation-muted': (frame) => options.muteSink?.applyOne(frame.convoId, frame.mutedUntil),
  };

  const api = apiOf(
    store,
    {
      hideConvo: (convoId: string) => hide(convoId, true),
      unhideConvo: (convoId: string) => hide(convoId, false),
      setConvoMute,
    },
    store.get,
  );

  return createSynchroniser({
    api,
    frames: peopleFrames,
    handlers,
    reset: store.reset,
    dispose: () => unregister?.(),
  });
}
