// What stands in a thread's composer, and all that can be done with it. One lives as long as its thread is open.

import type { TextInput } from 'react-native';
import type { Picked } from '../../../media/send/picks';
import { announce } from '../../../platform/announce';
import { type Clock, systemClock } from '../../../platform/clock';
import { READ_FIRST_MS } from '../../../platform/presses';
import { createStore, patch } from '../../../state/store';
import {
  type AsideText,
  draftOnClose,
  type HandedBack,
  joinAside,
  textDraft,
} from '../../../state/stores/drafts';
import type { CommandArg } from '../../../vocabulary/chat/botCommands';
import type { Mention } from '../../../vocabulary/chat/messages';
import { withKey, withoutKey } from '../../../vocabulary/maps';
import { bumpEmojiRecent } from '../../emoji/picker/emojiStore';
import { systemKeyboard } from '../../keyboard/systemKeyboard';
import { CANCEL, showAlert } from '../../overlays/alert';
import { Attachments, type MediaDraft } from '../attach/attachments';
import { cameraScreen } from '../attach/cameraScreen';
import { type FormatId, MARKUP_ACTIONS } from '../body/markupActions';
import type { ThreadMessage } from '../conversation';
import { isGoneFromWindow } from '../list/loadedWindow';
import { fullTextOf } from '../sheets/messageCopy';
import type { MentionCandidate } from '../threadAuthors';
import type { ComposerPort, Thread } from '../threadContext';
import {
  beginEdit,
  type Composing,
  endEdit,
  type FullText,
  keepOrphan,
  LOAD_FAILED,
  leaveEdit,
  overtakingEdit,
  reviewEdits,
  saveEdit,
  sendEdit,
  surroundingsOf,
  swapText,
  takeBack,
  takeFullText,
  unsavedEdits,
} from './editRules';
import { emojiDrawerBack } from './emojiDrawer';
import { caretAfter, insertAtCaret, type SentEcho, stripSentEcho, type TextSpan } from './fieldText';
import { applyMentionPick, detectMentionQuery, mentionKey } from './mentionPicks';
import {
  type SlashArgsView,
  type SlashChoiceRow,
  type SlashEntry,
  type SlashPickRow,
  type SlashPickView,
  type SlashViewState,
  slashApplyChoice,
  slashPickText,
} from './slashCommands';
import { type ComposerText, isReadyCaption, sendOptions, submitOf } from './submitRules';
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

const at = (caret: number): TextSpan => ({ start: caret, end: caret });

export class ComposerModel implements ComposerPort {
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
  readonly attachments: Attachments;
  /** The text field, while it is drawn. */
  readonly field: { current: TextInput | null } = { current: null };
  private readonly typing: TypingFlag;
  /** The app has been without the server for a while. */
  private isOffline = false;

  constructor(
    private readonly thread: Thread,
    private readonly clock: Clock = systemClock,
  ) {
    this.attachments = new Attachments(thread);
    this.typing = new TypingFlag((isTyping) => thread.conversation.writing.sendTyping(isTyping), clock);
  }

  // What the field reports.

  type = (reported: string): void => {
    const { echo, ...before } = this.store.get();
    const stripped = stripSentEcho(echo, reported, this.clock.now());
    this.put(stripped.text, at(caretAfter(before, stripped.text)), { echo: stripped.echo, forced: null });
    this.noteTyping();
  };

  select = ({ start, end }: TextSpan): void => {
    const { selection, forced } = this.store.get();
    const hasMoved = selection.start !== start || selection.end !== end;
    if (hasMoved) patch(this.store, { selection: { start, end }, forced: null, marked: null });
    // The field only confirms where the composer has put the caret.
    else if (forced) patch(this.store, { forced: null });
  };

  focused = (): void => patch(this.thread.state, { drawer: 'off' });

  // Mentions, commands, markup and emoji.

  pickMention = ({ userId, name, kind }: MentionCandidate): void => {
    const { text, selection, picked } = this.store.get();
    const query = detectMentionQuery(text, selection.end);
    if (!query) return;
    const next = applyMentionPick(text, query.start, selection.end, name);
    this.write(next.text, at(next.caret), { picked: [...picked, { userId, name, ...(kind && { kind }) }] });
  };

  /** Goes on to the next of those who are suggested, or back; false when there are none. */
  markMention = (matches: readonly MentionCandidate[], step: 1 | -1): boolean => {
    if (matches.length === 0) return false;
    const { marked } = this.store.get();
    const at = matches.findIndex((match) => mentionKey(match) === marked);
    const next = matches.at(at < 0 && step < 0 ? -1 : (at + step) % matches.length)!;
    patch(this.store, { marked: mentionKey(next) });
    return true;
  };

  pickCommand = ({ entry }: SlashPickRow, { token }: SlashPickView): void => {
    const { text } = this.store.get();
    const { name, options = [] } = entry.command;
    if (options.length === 0 && text.trim() === `/${name}`) {
      void this.invoke(entry, []);
      return;
    }
    const start = slashPickText(entry);
    const chosen = { botId: entry.botId, name };
    this.write(start + text.slice(token.nameEnd).trimStart(), at(start.length), { chosen });
  };

  pickChoice = (choice: SlashChoiceRow, view: SlashArgsView): void => {
    const { text, caret } = slashApplyChoice(this.store.get().text, view, choice);
    this.write(text, at(caret));
  };

  dismissSuggestions = (): void => patch(this.store, { dismissedAt: this.store.get().text });

  /** Takes the first of what the bars offer for the text before the caret; false when there is nothing. */
  complete = ([mention]: readonly MentionCandidate[], view: SlashViewState): boolean => {
    const choice = view.mode === 'args' ? view.choices[0] : undefined;
    if (mention) this.pickMention(mention);
    else if (choice && view.mode === 'args') this.pickChoice(choice, view);
    return Boolean(mention ?? choice);
  };

  format = (id: FormatId): void => {
    if (this.isLocked()) return;
    const { text, selection } = this.store.get();
    const { text: marked, start, end } = MARKUP_ACTIONS[id]({ text, ...selection });
    this.write(marked, { start, end });
  };

  insertEmoji = (emoji: string): void => {
    if (this.isLocked()) return;
    const { text, selection } = this.store.get();
    const next = insertAtCaret(text, selection, emoji);
    this.write(next.text, at(next.caret));
    bumpEmojiRecent(emoji);
  };

  // The panels around the field.

  toggleEmoji = (): void => {
    const { state } = this.thread;
    if (state.get().drawer === 'off') this.browseEmoji();
    else {
      patch(state, { drawer: 'off' });
      this.focus();
    }
  };

  browseEmoji = (): void => {
    systemKeyboard.dismiss();
    patch(this.thread.state, { drawer: 'browse' });
  };

  openEmojiSearch = (): void => {
    if (!this.isLocked()) patch(this.thread.state, { drawer: 'search' });
  };

  toggleFormat = (): void => {
    const { state } = this.thread;
    patch(state, { formatOpen: !state.get().formatOpen });
  };

  closePanel = (): void => {
    const { state } = this.thread;
    const { drawer } = state.get();
    if (drawer === 'search') systemKeyboard.dismiss();
    patch(state, drawer === 'off' ? { formatOpen: false } : { drawer: emojiDrawerBack(drawer) });
  };

  /** Lets go of the marked person, what is suggested, the edit or the reply; false when there is none of them. */
  stepBack = (matches: readonly MentionCandidate[], { mode }: SlashViewState): boolean => {
    const { edit, replyTarget, formatOpen } = this.thread.state.get();
    if (formatOpen) return false;
    if (this.store.get().marked !== null) patch(this.store, { marked: null });
    else if (matches.length > 0 || mode === 'pick') this.dismissSuggestions();
    else if (edit) this.cancelEdit();
    else if (replyTarget) this.cancelReply();
    else return false;
    return true;
  };

  // Replies and edits.

  startReply = ({ id, ts, fromUserId, fromKind, body }: ThreadMessage): void => {
    this.leaveEdit();
    patch(this.thread.state, { replyTarget: { id, ts, fromUserId, fromKind, body } });
    this.focus();
  };

  cancelReply = (): void => patch(this.thread.state, { replyTarget: null });

  startEdit = (message: ThreadMessage): void => {
    const { id, editedAt, body, fullLen } = message;
    const { longText } = this.thread.conversation;
    longText?.clearEditRejection(id);
    const held = longText?.fullText(id, editedAt) ?? null;
    const full = fullLen === undefined ? { text: body } : this.fullText(id, held);
    this.cancelReply();
    this.stopTyping();
    this.compose((now) => beginEdit(now, message, full));
    this.focus();
    if (this.isLocked()) void this.loadFullText(message);
  };

  cancelEdit = (): void => this.compose(endEdit);

  leaveEdit = (): void => this.compose(leaveEdit);

  discardEdit = (messageId: string): void =>
    this.compose((now) => ({ ...now, sent: withoutKey(now.sent, messageId) }));

  /** To be called when messages or rejections have come. */
  reviewEdits = (): void => {
    const { conversation } = this.thread;
    const { longText, writing } = conversation;
    let heard: readonly string[] = [];
    let says: readonly string[] = [];
    let sends: readonly string[] = [];
    this.compose((before) => {
      const isFree = writing.canPost && !this.thread.state.get().replyTarget && !this.attachments.isHolding();
      const review = reviewEdits(before, surroundingsOf(conversation, isFree));
      ({ heard, says, sends } = review);
      return review.now;
    });
    for (const text of says) announce(text);
    for (const messageId of heard) longText?.clearEditRejection(messageId);
    for (const messageId of sends) this.sendEdit(messageId);
  };

  /** An edit that waits without a connection is for the outbox to keep: the app may end before there is one. */
  followLine = (isOffline: boolean): void => {
    this.isOffline = isOffline;
    if (isOffline) this.sendWaitingEdits(false);
  };

  /** Sends the edits that wait for another: after this, nobody might be there to do it. */
  sendWaitingEdits = (anyVersion = true): void => {
    for (const [messageId, saved] of this.thread.state.get().sentEdits) {
      const next = overtakingEdit(saved);
      if (!next) continue;
      this.compose((now) => ({ ...now, sent: withKey(now.sent, messageId, next) }));
      this.sendEdit(messageId, anyVersion);
    }
  };

  // Sending.

  send = (): void => {
    const { state, conversation } = this.thread;
    if (this.isJustBack()) return;
    const submit = submitOf(
      this.store.get(),
      state.get().edit,
      conversation.writing,
      this.attachments.situation(),
    );
    switch (submit.kind) {
      case 'refused':
        patch(this.store, { tried: true });
        break;
      case 'invoke':
        void this.invoke(submit.entry, submit.args);
        break;
      case 'pick':
        this.pickCommand(submit.row, submit.view);
        break;
      case 'save':
        this.save();
        break;
      case 'gone':
        this.askToPost(submit.command, submit.as);
        break;
      case 'text':
      case 'media':
        this.postAs(submit.kind);
        break;
    }
  };

  /** Lets it change places with what is being written. */
  takeUp = (one: AsideText): void => {
    this.swapIn(one);
    this.focus();
  };

  letGo = (one: AsideText): void =>
    patch(this.store, { aside: this.store.get().aside.filter((other) => other !== one) });

  // The camera.

  openCamera = async (): Promise<void> => {
    const { attachments } = this;
    if (attachments.isBusy()) return;
    const [sending] = await Promise.all([attachments.load(), cameraScreen.load()]);
    if (!sending || !cameraScreen.get().code) {
      attachments.sayNotReady();
      return;
    }
    const { text, picked } = this.store.get();
    patch(this.thread.state, { camera: { text, picked } });
  };

  closeCamera = (): void => patch(this.thread.state, { camera: null });

  /**
   * A picture taken for its own sake goes out at once, with a caption of its own; any other joins the message that is
   * being written.
   */
  takeCapture = (capture: Picked, caption: string): void => {
    const { attachments, thread } = this;
    const { camera, replyTarget } = thread.state.get();
    if (!camera) return;
    const { text, picked } = camera;
    const isAlone =
      !replyTarget && !attachments.isHolding() && isReadyCaption(caption, thread.conversation.writing);
    const extras = sendOptions(caption, picked, null);
    const sent = isAlone && attachments.sendCapture({ text: caption, picked, extras }, capture);
    if (!sent) {
      this.keepCapture(capture, caption);
      return;
    }
    this.closeCamera();
    // The field no longer holds what the camera took over, whatever becomes of the picture.
    this.compose((now) => swapText(now, text, ''));
    thread.list.current?.scrollToNewest();
  };

  /** Puts it into the message that is being written. */
  keepCapture = (capture: Picked, caption: string): void => {
    const { camera } = this.thread.state.get();
    if (!camera) return;
    this.closeCamera();
    this.compose((now) => swapText(now, camera.text, caption));
    void this.attachments.add(capture);
  };

  stopTyping = (): void => this.typing.stop();

  // What outlives the thread.

  /** Takes a stored draft, or what a send could not deliver. */
  receive = (draft: MediaDraft): HandedBack => {
    this.compose((now) => takeBack(now, draft));
    if (draft.aside) this.receiveAside(draft.aside);
    this.attachments.receive(draft);
    const { replyTarget } = draft;
    const { state, conversation } = this.thread;
    const now = state.get();
    const isFree = !now.replyTarget && !now.edit && conversation.writing.canPost;
    if (replyTarget && isFree && !isGoneFromWindow(replyTarget, conversation.history)) {
      patch(state, { replyTarget });
    }
    // It shows once the edit is over.
    return now.edit ? 'draft' : 'composer';
  };

  draft(): MediaDraft {
    const now = keepOrphan(this.composing());
    const { tray, retention } = this.attachments.draft();
    const kept = draftOnClose({ text: now.text, picked: now.picked, tray, editing: now.edit });
    const edits = unsavedEdits(leaveEdit(now));
    const { replyTarget } = this.thread.state.get();
    const { aside } = this.store.get();
    return { ...kept, replyTarget, edits, aside, retention, uploadError: null, uploadRefusal: null };
  }

  /** After the sheet that led here, which gives the focus back as it closes. */
  focus(): void {
    this.clock.setTimer(0, () => this.field.current?.focus());
  }

  /** The earlier draft has taken the place of a saved edit: whoever pressed twice has not read it. */
  private isJustBack(): boolean {
    const { text, echo } = this.store.get();
    return echo !== null && text === echo.base && this.clock.now() - echo.at < READ_FIRST_MS;
  }

  /** The field still waits for the text to edit. */
  private isLocked(): boolean {
    return this.thread.state.get().edit?.loading === true;
  }

  private receiveAside(returned: readonly AsideText[]): void {
    const { text, aside } = this.store.get();
    patch(this.store, { aside: joinAside(aside, returned) });
    const [first] = returned;
    if (first && text === '' && !this.thread.state.get().edit) this.swapIn(first);
  }

  private swapIn(one: AsideText): void {
    const { text, picked, aside } = this.store.get();
    const others = aside.filter((other) => other.text !== one.text);
    const left = text.trim() === '' ? others : [...others, { text, picked }];
    this.set(one.text, undefined, { picked: one.picked, aside: left });
  }

  private put(text: string, selection: TextSpan, rest: Partial<ComposerState>): void {
    const command = text.startsWith('/') ? {} : { chosen: null, dismissedAt: null };
    patch(this.store, { text, selection, tried: false, marked: null, ...command, ...rest });
  }

  /** Every text that the person did not type themselves comes through here, so that no late keystroke undoes it. */
  private set(text: string, selection = at(text.length), rest: Partial<ComposerState> = {}): void {
    this.put(text, selection, { forced: selection, echo: null, ...rest });
  }

  private write(text: string, selection: TextSpan, rest?: Partial<ComposerState>): void {
    this.set(text, selection, rest);
    this.noteTyping();
  }

  /** Begins anew after the text was sent. */
  private clear(): void {
    const { text } = this.store.get();
    this.attachments.dismissDropped();
    this.attachments.dismissNotice();
    this.set('', at(0), { picked: [], echo: { text, base: '', at: this.clock.now() } });
    this.stopTyping();
  }

  private composing(): Composing {
    const { text, picked } = this.store.get();
    const { edit, sentEdits: sent } = this.thread.state.get();
    return { text, picked, sent, edit };
  }

  private compose(change: (now: Composing) => Composing): void {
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

  private async invoke(entry: SlashEntry, args: readonly CommandArg[]): Promise<void> {
    const { conversation, draftKey } = this.thread;
    const { text, picked } = this.store.get();
    const taken = conversation.writing.slash?.invoke(entry, args);
    this.clear();
    if (draftKey && !(await taken)) {
      const returned = textDraft({ text: '', picked: [], aside: [{ text, picked }] });
      conversation.drafts?.handBack(draftKey, returned, () => {});
    }
  }

  private save(): void {
    const { state, conversation } = this.thread;
    const { edit } = state.get();
    if (!edit) return;
    const { text } = this.store.get();
    conversation.longText?.clearEditRejection(edit.id);
    this.compose(saveEdit);
    patch(this.store, { echo: { text, base: edit.prevDraft, at: this.clock.now() } });
    if (!state.get().sentEdits.get(edit.id)?.next) this.sendEdit(edit.id);
    // The first has not gone out, and gives way. Those of a secret message are numbered, so that none needs to wait.
    else if (this.isOffline || conversation.isSecret) this.sendWaitingEdits(false);
  }

  private sendEdit(messageId: string, anyVersion = false): void {
    const { state, conversation } = this.thread;
    const saved = state.get().sentEdits.get(messageId)!;
    sendEdit(conversation, messageId, saved, anyVersion ? undefined : saved.base);
  }

  /** It was written for a bot alone. */
  private askToPost(command: string, as: 'text' | 'media'): void {
    const { text } = this.store.get();
    showAlert(
      `/${command} is no longer available here`,
      'Do you want to send it as a message? Everybody here can read it then.',
      [
        CANCEL,
        { text: 'Send as a message', onPress: () => this.store.get().text === text && this.postAs(as) },
      ],
    );
  }

  private postAs(kind: 'text' | 'media'): void {
    if (kind === 'text') this.post();
    else this.postMedia();
  }

  private post(): void {
    const { state, conversation, list } = this.thread;
    const { text, picked } = this.store.get();
    const options = sendOptions(text, picked, state.get().replyTarget);
    list.current?.scrollToNewest();
    this.clear();
    this.cancelReply();
    conversation.writing.send(text.trim(), options);
  }

  private postMedia(): void {
    const { state, list } = this.thread;
    const { text, picked } = this.store.get();
    const { replyTarget } = state.get();
    const extras = sendOptions(text, picked, replyTarget);
    if (!this.attachments.send({ text, picked, replyTarget, extras })) return;
    list.current?.scrollToNewest();
    this.clear();
    this.cancelReply();
  }

  private fullText(messageId: string, text: string | null): FullText | null {
    const base = this.thread.conversation.longText?.cachedVersion(messageId);
    return text === null ? null : { text, base };
  }

  private async loadFullText(message: ThreadMessage): Promise<void> {
    const { id } = message;
    const text = await fullTextOf(message, this.thread.conversation);
    this.compose((now) => takeFullText(now, id, this.fullText(id, text)));
    const { edit } = this.thread.state.get();
    if (edit?.id === id && edit.failed) announce(LOAD_FAILED);
  }

  private noteTyping(): void {
    if (!this.thread.state.get().edit) this.typing.note(this.store.get().text);
  }
}
