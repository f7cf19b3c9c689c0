// What the pieces of an open thread offer one another: rows, list, actions and composer meet here alone.

import { createContext, type RefObject, useContext, useRef } from 'react';
import { useStore } from '../../state/hooks/useStore';
import { createStore, patch, type Store } from '../../state/store';
import { type DraftKey, draftKeyFor } from '../../state/stores/drafts';
import type { Mention, ReplyTarget } from '../../vocabulary/chat/messages';
import type { Attachment } from '../../vocabulary/files/media';
import type { EditState, SentEdit } from './composer/editRules';
import type { EmojiDrawerState } from './composer/emojiDrawer';
import type { Conversation, ThreadMessage } from './conversation';
import type { LongReaderTarget } from './sheets/LongMessageSheet';

/** What more than one piece shows. Each watches only its own part, so that a change draws little again. */
interface ThreadState {
  readonly replyTarget: ReplyTarget | null;
  readonly edit: EditState | null;
  /** By message, the saved edits that the server has not stored yet, or refused. */
  readonly sentEdits: ReadonlyMap<string, SentEdit>;
  readonly drawer: EmojiDrawerState;
  readonly formatOpen: boolean;
  /** The ways to attach something are shown. */
  readonly attachOpen: boolean;
  /** What stood in the composer when the camera was opened over it; null while it is closed. */
  readonly camera: { readonly text: string; readonly picked: readonly Mention[] } | null;
  readonly actionTarget: ActionTarget | null;
  /** The messages picked for copying; null while nothing is being picked, never empty. */
  readonly selection: ReadonlySet<string> | null;
  /** Messages of blocked people that are shown all the same. */
  readonly revealed: ReadonlySet<string>;
  /** The message open in the reader of long ones. */
  readonly longTarget: (LongReaderTarget & { readonly ts: number }) | null;
  /** The message that was jumped to a moment ago. */
  readonly flashId: string | null;
  readonly pinsOpen: boolean;
  /** The newest message, while its end lies within the list's view. */
  readonly newestInView: string | null;
  readonly galleryOpen: boolean;
  /** The picture over the screen, and the message that shows it: its row may have left the list by now. */
  readonly picture: { readonly message: ThreadMessage; readonly mediaId: string } | null;
  /** The one video that plays, or played last. */
  readonly video: PlayedVideo | null;
}

/** The message whose actions are open, and the one of its videos that was held. */
export interface ActionTarget {
  readonly message: ThreadMessage;
  readonly video?: Attachment;
}

export interface PlayedVideo {
  readonly message: ThreadMessage;
  readonly attachment: Attachment;
  readonly file: Blob;
  /** How far it had played when it was last moved or stopped, in seconds. */
  readonly at: number;
  readonly where: 'row' | 'screen' | 'nowhere';
}

export interface EditsPort {
  start(message: ThreadMessage): void;
  /** Ends the open edit and puts back what stood in the composer before it. */
  cancel(): void;
  /** Ends it too, but keeps what was written in it at its message. */
  leave(): void;
  /** Lets go of an edit that waits at its message. */
  discard(messageId: string): void;
}

/** Given by the composer through `useImperativeHandle`. */
export interface ComposerPort {
  readonly edits: EditsPort;
  startReply(message: ThreadMessage): void;
  insertEmoji(emoji: string): void;
  openEmojiSearch(): void;
}

/** Given by the list. */
interface ListPort {
  /** Scrolls to the message and lights it up; asks for it when it is not loaded. */
  jumpTo(messageId: string): void;
  scrollToNewest(): void;
}

export interface Thread {
  /** For handlers. What is drawn from it must be read by `useConversation`. */
  readonly conversation: Conversation;
  readonly state: Store<ThreadState>;
  /** Names the composer among drafts; null where nothing may be kept. */
  readonly draftKey: DraftKey | null;
  readonly composer: RefObject<ComposerPort | null>;
  readonly list: RefObject<ListPort | null>;
}

const NOTHING: ReadonlySet<string> = new Set();

export const createThread = (conversation: Conversation): Thread => ({
  conversation,
  state: createStore<ThreadState>({
    replyTarget: null,
    edit: null,
    sentEdits: new Map(),
    drawer: 'off',
    formatOpen: false,
    attachOpen: false,
    camera: null,
    actionTarget: null,
    selection: null,
    revealed: NOTHING,
    longTarget: null,
    flashId: null,
    pinsOpen: false,
    galleryOpen: false,
    picture: null,
    video: null,
    newestInView: null,
  }),
  draftKey: draftKeyFor(conversation.selfUserId, conversation.ref ?? conversation.secretRef),
  composer: { current: null },
  list: { current: null },
});

const Context = createContext<Thread | null>(null);

export const ThreadProvider = Context.Provider;

export function useThread(): Thread {
  const thread = useContext(Context);
  if (!thread) throw new Error('Only a thread draws this');
  return thread;
}

/** The selector's answer has to be the same value while nothing changed. */
export const useThreadState = <T>(select: (state: ThreadState) => T): T =>
  useStore(useThread().state, select);

/** What a piece shows of the conversation; it draws again only when that very value changes. */
export function useConversation<T>(select: (conversation: Conversation) => T): T {
  const { conversation } = useThread();
  return useStore({ get: () => select(conversation), subscribe: conversation.subscribe });
}

/** The message as it is by now, or as it was, where it is no longer loaded. Most that are looked at are new ones. */
export const useMessageNow = <M extends Pick<ThreadMessage, 'id'>>(message: M): M | ThreadMessage =>
  useConversation(({ history }) => history.messages.findLast(({ id }) => id === message.id)) ?? message;

const hasSameFields = <T extends object>(a: T, b: T): boolean =>
  Object.entries(a).every(([name, value]) => Object.is(value, b[name as keyof T]));

/** Several values at once, as a record that always has the same fields. */
export function useConversationFields<T extends object>(select: (conversation: Conversation) => T): T {
  const last = useRef<T>(null);
  return useConversation((conversation) => {
    const fields = select(conversation);
    if (!last.current || !hasSameFields(last.current, fields)) last.current = fields;
    return last.current;
  });
}

export const closeComposerPanels = ({ state }: Thread): void =>
  patch(state, { drawer: 'off', formatOpen: false });

export function openActions(thread: Thread, actionTarget: ActionTarget): void {
  closeComposerPanels(thread);
  patch(thread.state, { actionTarget });
}

/** Whether something lies over the composer, so that it must not take the keyboard. */
export const coversComposer = (state: ThreadState): boolean =>
  state.drawer !== 'off' ||
  state.attachOpen ||
  state.camera !== null ||
  state.actionTarget !== null ||
  state.pinsOpen ||
  state.galleryOpen ||
  state.longTarget !== null ||
  state.picture !== null ||
  state.video?.where === 'screen';

/** Picks a message for copying, or lets go of it. */
export function toggleSelected({ state }: Thread, messageId: string): void {
  const next = new Set(state.get().selection);
  if (!next.delete(messageId)) next.add(messageId);
  patch(state, { selection: next.size > 0 ? next : null });
}
