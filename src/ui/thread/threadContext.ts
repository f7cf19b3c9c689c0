// What the pieces of an open thread offer one another: rows, list, actions and composer meet here alone.

import { createContext, type RefObject, useContext } from 'react';
import { useStore } from '../../state/hooks/useStore';
import { createStore, patch, type Store } from '../../state/store';
import type { DraftKey } from '../../state/stores/drafts';
import type { LongReaderTarget } from './sheets/LongMessageSheet';
import type { EditState, EmojiDrawerState, ThreadMessage, ThreadScreenProps } from './threadTypes';

/** What more than one piece shows. Each watches only its own part, so that a change draws little again. */
export interface ThreadState {
  readonly replyTarget: ThreadMessage | null;
  readonly edit: EditState | null;
  /** The messages whose edits the server has not stored yet. */
  readonly editsOnTheWay: ReadonlySet<string>;
  readonly drawer: EmojiDrawerState;
  readonly formatOpen: boolean;
  /** The message whose actions are open. */
  readonly actionTarget: ThreadMessage | null;
  /** The messages picked for copying; null while nothing is being picked, never empty. */
  readonly selection: ReadonlySet<string> | null;
  /** Messages of blocked people that are shown all the same. */
  readonly revealed: ReadonlySet<string>;
  /** The message open in the reader of long ones. */
  readonly longTarget: (LongReaderTarget & { readonly ts: number }) | null;
  /** The message that was jumped to a moment ago. */
  readonly flashId: string | null;
  readonly menuOpen: boolean;
  readonly pinsOpen: boolean;
  readonly galleryOpen: boolean;
}

/** Given by the composer through `useImperativeHandle`. */
export interface ComposerPort {
  startReply(message: ThreadMessage): void;
  startEdit(message: ThreadMessage): void;
  /** Ends an open edit and puts back what stood in the composer before it. */
  cancelEdit(): void;
  insertEmoji(emoji: string): void;
  openEmojiSearch(): void;
}

/** Given by the list. */
export interface ListPort {
  /** Scrolls to the message and lights it up; asks for it when it is not loaded. */
  jumpTo(messageId: string): void;
  scrollToNewest(): void;
}

export interface Thread {
  readonly state: Store<ThreadState>;
  /** The props as last drawn, for handlers. What is drawn from props must take them as props. */
  readonly props: Readonly<RefObject<ThreadScreenProps>>;
  /** Names the composer among drafts; null where nothing may be kept. */
  readonly draftKey: DraftKey | null;
  /** Names the composer among media sends: the draft key, or one of this screen alone. */
  readonly composerKey: string;
  readonly composer: RefObject<ComposerPort | null>;
  readonly list: RefObject<ListPort | null>;
}

/**
 * A piece of the thread that takes the screen's props. The composer stays mounted while `canPost` is false, so
 * that its text is still there afterwards, and draws nothing meanwhile.
 */
export interface ThreadPieceProps {
  readonly screen: ThreadScreenProps;
}

const NOTHING: ReadonlySet<string> = new Set();

export const createThreadState = (): Store<ThreadState> =>
  createStore<ThreadState>({
    replyTarget: null,
    edit: null,
    editsOnTheWay: NOTHING,
    drawer: 'off',
    formatOpen: false,
    actionTarget: null,
    selection: null,
    revealed: NOTHING,
    longTarget: null,
    flashId: null,
    menuOpen: false,
    pinsOpen: false,
    galleryOpen: false,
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

export const closeComposerPanels = ({ state }: Thread): void =>
  patch(state, { drawer: 'off', formatOpen: false });

/** Whether something lies over the composer, so that it must not take the keyboard. */
export const coversComposer = (state: ThreadState): boolean =>
  state.drawer !== 'off' ||
  state.actionTarget !== null ||
  state.pinsOpen ||
  state.longTarget !== null ||
  state.galleryOpen;

/** Picks a message for copying, or lets go of it. */
export function toggleSelected({ state }: Thread, messageId: string): void {
  const next = new Set(state.get().selection);
  if (!next.delete(messageId)) next.add(messageId);
  patch(state, { selection: next.size > 0 ? next : null });
}
