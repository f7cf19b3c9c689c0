// The text in a composer's field, and the only ways to change it.

import type { TextInput } from 'react-native';
import { type Clock, systemClock } from '../../../platform/clock';
import { createStore, patch } from '../../../state/store';
import type { Mention } from '../../../vocabulary/chat/messages';
import type { Thread } from '../threadContext';
import type { Composing } from './editRules';
import { caretAfter, type SentEcho, stripSentEcho, type TextSpan } from './fieldText';
import type { ComposerText } from './submitRules';
import { TypingFlag } from './typingFlag';

export interface ComposerState extends ComposerText {
  readonly picked: readonly Mention[];
  /** The key of the suggested person whom the arrow keys have chosen. */
  readonly marked: string | null;
  /** The selection that the composer itself has set, for the field to take over. */
  readonly forced: TextSpan | null;
  readonly echo: SentEcho | null;
  /** The person has tried to send the command in the text, but its options didn't allow it. */
  readonly tried: boolean;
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
  });
  /** The text field; null while it isn't mounted. */
  readonly input: { current: TextInput | null } = { current: null };
  private readonly typing: TypingFlag;

  constructor(
    private readonly thread: Thread,
    private readonly clock: Clock = systemClock,
  ) {
    this.typing = new TypingFlag((isTyping) => thread.conversation.writing.sendTyping(isTyping), clock);
  }

  /** Called by the field with its new text. */
  type = (reported: string): void => {
    const { echo, ...before } = this.store.get();
    const stripped = stripSentEcho(echo, before.text, reported, this.clock.now());
    this.put(stripped.text, at(caretAfter(before, stripped.text)), { echo: stripped.echo, forced: null });
    this.noteTyping();
  };

  /** Called by the field with its new selection. */
  select = ({ start, end }: TextSpan): void => {
    const { selection, forced } = this.store.get();
    const hasMoved = selection.start !== start || selection.end !== end;
    if (hasMoved) patch(this.store, { selection: { start, end }, forced: null, marked: null });
    // The field only confirms the selection that the composer has set.
    else if (forced) patch(this.store, { forced: null });
  };

  stopTyping = (): void => this.typing.stop();

  /** Waits until the sheet that led here has closed, since that gives the focus back first. */
  focus(): void {
    this.clock.setTimer(0, () => this.input.current?.focus());
  }

  /** The text to be edited is still loading. */
  isLocked(): boolean {
    return this.thread.state.get().edit?.loading === true;
  }

  private put(text: string, selection: TextSpan, rest: Partial<ComposerState>): void {
    const command = text.startsWith('/') ? {} : { chosen: null, dismissedAt: null };
    patch(this.store, { text, selection, tried: false, marked: null, ...command, ...rest });
  }

  /**
   * Replaces the text. Everything that the person didn't type themselves goes through here, so that no late keystroke
   * undoes it.
   */
  set(text: string, selection = at(text.length), rest: Partial<ComposerState> = {}): void {
    this.put(text, selection, { forced: selection, echo: null, ...rest });
  }

  /** Like `set`, for text that the person inserted: the others see that they are typing. */
  write(text: string, selection: TextSpan, rest?: Partial<ComposerState>): void {
    this.set(text, selection, rest);
    this.noteTyping();
  }

  /** The text, together with the open edit and the saved ones. */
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
    // A returned text is added at the end, and the person goes on typing where they were.
    const isJoined = now.text !== '' && next.edit === now.edit && next.text.startsWith(`${now.text}\n`);
    const selection = isJoined ? this.store.get().selection : undefined;
    if (next.text !== now.text) this.set(next.text, selection, rest);
    else patch(this.store, rest);
  }

  private noteTyping(): void {
    if (!this.thread.state.get().edit) this.typing.note(this.store.get().text);
  }
}
