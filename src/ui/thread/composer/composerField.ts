// What stands in a composer's field, and the only ways to change it.

import type { TextInput } from 'react-native';
import { type Clock, systemClock } from '../../../platform/clock';
import { createStore, patch } from '../../../state/store';
import type { AsideText } from '../../../state/stores/drafts';
import type { Mention } from '../../../vocabulary/chat/messages';
import type { Thread } from '../threadContext';
import type { Composing } from './editRules';
import { caretAfter, type SentEcho, stripSentEcho, type TextSpan } from './fieldText';
import type { ComposerText } from './submitRules';
import { TypingFlag } from './typingFlag';

export interface ComposerState extends ComposerText {
  readonly picked: readonly Mention[];
  /** The key of the suggested person whom the arrow keys have reached. */
  readonly marked: string | null;
  /** Where the composer itself has put the caret, for the field to follow. */
  readonly forced: TextSpan | null;
  readonly echo: SentEcho | null;
  /** The command in the text was to be sent and couldn't. */
  readonly tried: boolean;
  /** What stands beside the text, for the person to take up again. */
  readonly aside: readonly AsideText[];
}

export const at = (caret: number): TextSpan => ({ start: caret, end: caret });

export class ComposerField {
  readonly store = createStore<ComposerState>({
    text: '',
    selection: at(0),
    forced: null,
    picked: [],
    marked: null,
    echo: null,
    chosen: null,
    dismissedAt: null,
    tried: false,
    aside: [],
  });
  /** While it is drawn. */
  readonly input: { current: TextInput | null } = { current: null };
  private readonly typing: TypingFlag;

  constructor(
    private readonly thread: Thread,
    private readonly clock: Clock = systemClock,
  ) {
    this.typing = new TypingFlag((isTyping) => thread.conversation.writing.sendTyping(isTyping), clock);
  }

  /** The field reports its new text. */
  type = (reported: string): void => {
    const { echo, ...before } = this.store.get();
    const stripped = stripSentEcho(echo, reported, this.clock.now());
    this.put(stripped.text, at(caretAfter(before, stripped.text)), { echo: stripped.echo, forced: null });
    this.noteTyping();
  };

  /** The field reports where its caret is. */
  select = ({ start, end }: TextSpan): void => {
    const { selection, forced } = this.store.get();
    const hasMoved = selection.start !== start || selection.end !== end;
    if (hasMoved) patch(this.store, { selection: { start, end }, forced: null, marked: null });
    // The field only confirms where the composer has put the caret.
    else if (forced) patch(this.store, { forced: null });
  };

  stopTyping = (): void => this.typing.stop();

  /** After the sheet that led here, which gives the focus back as it closes. */
  focus(): void {
    this.clock.setTimer(0, () => this.input.current?.focus());
  }

  /** The field still waits for the text to edit. */
  isLocked(): boolean {
    return this.thread.state.get().edit?.loading === true;
  }

  private put(text: string, selection: TextSpan, rest: Partial<ComposerState>): void {
    const command = text.startsWith('/') ? {} : { chosen: null, dismissedAt: null };
    patch(this.store, { text, selection, tried: false, marked: null, ...command, ...rest });
  }

  /** Every text that the person did not type themselves comes through here, so that no late keystroke undoes it. */
  set(text: string, selection = at(text.length), rest: Partial<ComposerState> = {}): void {
    this.put(text, selection, { forced: selection, echo: null, ...rest });
  }

  /** For what the person chose to be written. */
  write(text: string, selection: TextSpan, rest?: Partial<ComposerState>): void {
    this.set(text, selection, rest);
    this.noteTyping();
  }

  /** The text together with the edits, open and sent ones. */
  composing(): Composing {
    const { text, picked } = this.store.get();
    const { edit, sentEdits: sent } = this.thread.state.get();
    return { text, picked, sent, edit };
  }

  compose(change: (now: Composing) => Composing): void {
    const { state } = this.thread;
    const now = this.composing();
    const next = change(now);
    if (next === now) return;
    if (next.edit !== now.edit) patch(state, { edit: next.edit });
    if (next.sent !== now.sent) patch(state, { sentEdits: next.sent });
    const rest = { picked: next.picked };
    // What joins a text stands behind it, and whoever is writing goes on where they were.
    const isJoined = now.text !== '' && next.edit === now.edit && next.text.startsWith(`${now.text}\n`);
    const selection = isJoined ? this.store.get().selection : undefined;
    if (next.text !== now.text) this.set(next.text, selection, rest);
    else patch(this.store, rest);
  }

  private noteTyping(): void {
    if (!this.thread.state.get().edit) this.typing.note(this.store.get().text);
  }
}
