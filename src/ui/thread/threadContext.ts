// Connects the parts of an open thread. Rows, list, actions and composer know one another only through this module.

import { createContext, type RefObject, useContext, useRef } from 'react';
import { useStore } from '../../state/hooks/useStore';
import { createStore, patch, type Store, sameFields } from '../../state/store';
import { type DraftKey, draftKeyFor } from '../../state/stores/drafts';
import type { Mention, ReplyTarget } from '../../vocabulary/chat/messages';
import type { Attachment } from '../../vocabulary/files/media';
import type { EditState, SentEdit } from './composer/editRules';
import type { EmojiDrawerState } from './composer/emojiDrawer';
import type { Conversation, ThreadMessage } from './conversation';
import type { LongReaderTarget } from './sheets/LongMessageSheet';

/**
 * State that more than one part of the thread shows. Each part subscribes only to what it needs, so that a change draws
 * little again.
 */
interface ThreadState {
  readonly replyTarget: ReplyTarget | null;
  readonly edit: EditState | null;
  /** Saved edits that the server has not stored yet, or has rejected, by message id. */
  readonly sentEdits: ReadonlyMap<string, SentEdit>;
  readonly drawer: EmojiDrawerState;
  readonly formatOpen: boolean;
  /** The sheet for adding attachments is open. */
  readonly attachOpen: boolean;
  /** The composer's text when the camera was opened over it; null while the camera is closed. */
  readonly camera: { readonly text: string; readonly picked: readonly Mention[] } | null;
  readonly actionTarget: ActionTarget | null;
  /** The messages selected for copying. Null while none is selected, and never empty. */
  readonly selection: ReadonlySet<string> | null;
  /** Messages of blocked people that the person has asked to see. */
  readonly revealed: ReadonlySet<string>;
  /** The long message that is open in the reader. */
  readonly longTarget: (LongReaderTarget & { readonly ts: number }) | null;
  /** The message that the list has just jumped to, which is highlighted. */
  readonly flashId: string | null;
  readonly pinsOpen: boolean;
  /** The newest message while its end is in view, else null. */
  readonly newestInView: string | null;
  readonly galleryOpen: boolean;
  /** The picture that is open in full screen, with its message, whose row may have left the list by now. */
  readonly picture: { readonly message: ThreadMessage; readonly mediaId: string } | null;
  /** The only video that is playing, or the last one that did. */
  readonly video: PlayedVideo | null;
}

/** The message whose actions are open, with the video in it that was held, if any. */
export interface ActionTarget {
  readonly message: ThreadMessage;
  readonly video?: Attachment;
}

export interface PlayedVideo {
  readonly message: ThreadMessage;
  readonly attachment: Attachment;
  readonly file: Blob;
  /** Position in seconds at which the video was last stopped or moved. */
  readonly at: number;
  readonly where: 'row' | 'screen' | 'nowhere';
}

export interface EditsPort {
  start(message: ThreadMessage): void;
  /** Ends the open edit, and brings back what was in the composer before. */
  cancel(): void;
  /** Ends the open edit, but keeps its text at the message. */
  leave(): void;
  /** Deletes an edit that waits at its message. */
  discard(messageId: string): void;
}

/** What the composer offers to the other parts, through `useImperativeHandle`. */
export interface ComposerPort {
  readonly edits: EditsPort;
  startReply(message: ThreadMessage): void;
  insertEmoji(emoji: string): void;
  readonly field: { focus(): void };
  openEmojiSearch(): void;
}

/** What the list offers to the other parts. */
interface ListPort {
  /** Scrolls to the message and highlights it; loads it first if needed. */
  jumpTo(messageId: string): void;
  scrollToNewest(): void;
}

export interface Thread {
  /** For event handlers. Values that are drawn have to be read with `useConversation`. */
  readonly conversation: Conversation;
  readonly state: Store<ThreadState>;
  /** The key of the thread's draft; null if none may be kept. */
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

/** `select` has to return the same value while nothing has changed. */
export const useThreadState = <T>(select: (state: ThreadState) => T): T =>
  useStore(useThread().state, select);

/** Reads a value of the conversation. The component is drawn again only when that value changes. */
export function useConversation<T>(select: (conversation: Conversation) => T): T {
  const { conversation } = useThread();
  return useStore({ get: () => select(conversation), subscribe: conversation.subscribe });
}

/**
 * The message in its current version, or as it was if it is no longer loaded. Searches from the end, since most of
 * these messages are new.
 */
export const useMessageNow = <M extends Pick<ThreadMessage, 'id'>>(message: M): M | ThreadMessage =>
  useConversation(({ history }) => history.messages.findLast(({ id }) => id === message.id)) ?? message;

/** Reads several values at once. The object must always have the same fields. */
export function useConversationFields<T extends object>(select: (conversation: Conversation) => T): T {
  const last = useRef<T>(null);
  return useConversation((conversation) => {
    const fields = select(conversation);
    if (!last.current || !sameFields(last.current, fields)) last.current = fields;
    return last.current;
  });
}

export const closeComposerPanels = ({ state }: Thread): void =>
  patch(state, { drawer: 'off', formatOpen: false });

export function openActions(thread: Thread, actionTarget: ActionTarget): void {
  closeComposerPanels(thread);
  patch(thread.state, { actionTarget });
}

/** Whether something covers the composer, which must not open the keyboard then. */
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

/** Selects a message for copying, or deselects it. */
export function toggleSelected({ state }: Thread, messageId: string): void {
  const next = new Set(state.get().selection);
  if (!next.delete(messageId)) next.add(messageId);
  patch(state, { selection: next.size > 0 ? next : null });
}
