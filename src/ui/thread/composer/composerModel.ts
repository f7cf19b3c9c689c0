// What a thread's composer contains, and all actions on it. One instance lives as long as its thread is open.

import { type Clock, systemClock } from '../../../platform/clock';
import { READ_FIRST_MS } from '../../../platform/input/presses';
import { patch } from '../../../state/store';
import { draftOnClose, type HandedBack, textDraft } from '../../../state/stores/drafts';
import type { CommandArg } from '../../../vocabulary/chat/botCommands';
import { bumpEmojiRecent } from '../../emoji/picker/emojiStore';
import { systemKeyboard } from '../../keyboard/systemKeyboard';
import { Attachments, type MediaDraft } from '../attach/attachments';
import { type FormatId, MARKUP_ACTIONS } from '../body/markupActions';
import type { ThreadMessage } from '../conversation';
import { isGoneFromWindow } from '../list/loadedWindow';
import type { MentionCandidate } from '../threadAuthors';
import type { ComposerPort, Thread } from '../threadContext';
import { ComposerCamera } from './composerCamera';
import { ComposerEdits } from './composerEdits';
import { at, ComposerField } from './composerField';
import { addText, keepOrphan, leaveEdit, storedEdits, unsavedEdits } from './editRules';
import { emojiDrawerBack } from './emojiDrawer';
import { insertAtCaret } from './fieldText';
import { applyMentionPick, detectMentionQuery, mentionKey } from './mentionPicks';
import {
  detectSlashToken,
  type SlashArgsView,
  type SlashChoiceRow,
  type SlashEntry,
  type SlashPickRow,
  type SlashViewState,
  slashApplyChoice,
  slashPickText,
} from './slashCommands';
import { sendOptions, submitOf } from './submitRules';

export class ComposerModel implements ComposerPort {
  readonly field: ComposerField;
  readonly attachments: Attachments;
  readonly edits: ComposerEdits;
  readonly camera: ComposerCamera;

  constructor(
    private readonly thread: Thread,
    private readonly clock: Clock = systemClock,
  ) {
    this.field = new ComposerField(thread, clock);
    this.attachments = new Attachments(thread);
    this.edits = new ComposerEdits(thread, this.field, this.attachments, clock);
    this.camera = new ComposerCamera(thread, this.field, this.attachments);
  }

  focused = (): void => patch(this.thread.state, { drawer: 'off' });

  pickMention = ({ userId, name, kind }: MentionCandidate): void => {
    const { text, selection, picked } = this.field.store.get();
    const query = detectMentionQuery(text, selection.end);
    if (!query) return;
    const next = applyMentionPick(text, query.start, selection.end, name);
    this.field.write(next.text, at(next.caret), {
      picked: [...picked, { userId, name, ...(kind && { kind }) }],
    });
  };

  /** Chooses the next or the previous suggested person. Returns false if there is none. */
  markMention = (matches: readonly MentionCandidate[], step: 1 | -1): boolean => {
    if (matches.length === 0) return false;
    const { marked } = this.field.store.get();
    const at = matches.findIndex((match) => mentionKey(match) === marked);
    const next = matches.at(at < 0 && step < 0 ? -1 : (at + step) % matches.length)!;
    patch(this.field.store, { marked: mentionKey(next) });
    return true;
  };

  pickCommand = ({ entry }: SlashPickRow): void => {
    const { text, selection } = this.field.store.get();
    const token = detectSlashToken(text, selection.end);
    if (!token) return;
    const { name, options = [] } = entry.command;
    if (options.length === 0 && text.trim() === `/${name}`) {
      void this.invoke(entry, []);
      return;
    }
    const start = slashPickText(entry);
    const chosen = { botId: entry.botId, name };
    this.field.write(start + text.slice(token.nameEnd).trimStart(), at(start.length), { chosen });
  };

  pickChoice = (choice: SlashChoiceRow, view: SlashArgsView): void => {
    const { text, caret } = slashApplyChoice(this.field.store.get().text, view, choice);
    this.field.write(text, at(caret));
  };

  dismissSuggestions = (): void => patch(this.field.store, { dismissedAt: this.field.store.get().text });

  /** Accepts the first suggestion for the text before the caret. Returns false if there is none. */
  complete = ([mention]: readonly MentionCandidate[], view: SlashViewState): boolean => {
    const choice = view.mode === 'args' ? view.choices[0] : undefined;
    if (mention) this.pickMention(mention);
    else if (choice && view.mode === 'args') this.pickChoice(choice, view);
    return Boolean(mention ?? choice);
  };

  format = (id: FormatId): void => {
    if (this.field.isLocked()) return;
    const { text, selection } = this.field.store.get();
    const { text: marked, start, end } = MARKUP_ACTIONS[id]({ text, ...selection });
    this.field.write(marked, { start, end });
  };

  insertEmoji = (emoji: string): void => {
    if (this.field.isLocked()) return;
    const { text, selection } = this.field.store.get();
    const next = insertAtCaret(text, selection, emoji);
    this.field.write(next.text, at(next.caret));
    bumpEmojiRecent(emoji);
  };

  toggleEmoji = (): void => {
    const { state } = this.thread;
    if (state.get().drawer === 'off') this.browseEmoji();
    else {
      patch(state, { drawer: 'off' });
      this.field.focus();
    }
  };

  browseEmoji = (): void => {
    systemKeyboard.dismiss();
    patch(this.thread.state, { drawer: 'browse' });
  };

  openEmojiSearch = (): void => {
    if (!this.field.isLocked()) patch(this.thread.state, { drawer: 'search' });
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

  /**
   * Undoes one thing: the chosen person, the suggestions, the edit or the reply. Returns false if there is none of
   * them.
   */
  stepBack = (matches: readonly MentionCandidate[], { mode }: SlashViewState): boolean => {
    const { edit, replyTarget, formatOpen } = this.thread.state.get();
    if (formatOpen) return false;
    if (this.field.store.get().marked !== null) patch(this.field.store, { marked: null });
    else if (matches.length > 0 || mode === 'pick') this.dismissSuggestions();
    else if (edit) this.edits.cancel();
    else if (replyTarget) this.cancelReply();
    else return false;
    return true;
  };

  startReply = ({ id, ts, fromUserId, fromKind, body }: ThreadMessage): void => {
    this.edits.leave();
    patch(this.thread.state, { replyTarget: { id, ts, fromUserId, fromKind, body } });
    this.field.focus();
  };

  cancelReply = (): void => patch(this.thread.state, { replyTarget: null });

  send = (): void => {
    const { state, conversation } = this.thread;
    if (this.isJustBack()) return;
    const submit = submitOf(
      this.field.store.get(),
      state.get().edit,
      conversation.writing,
      this.attachments.situation(),
    );
    switch (submit.kind) {
      case 'refused':
        patch(this.field.store, { tried: true });
        break;
      case 'invoke':
        void this.invoke(submit.entry, submit.args);
        break;
      case 'pick':
        this.pickCommand(submit.row);
        break;
      case 'save':
        this.edits.save();
        break;
      case 'text':
      case 'media':
        this.postAs(submit.kind);
        break;
    }
  };

  /** Takes a stored draft, or what could not be sent. */
  receive = (draft: MediaDraft): HandedBack => {
    const { longText } = this.thread.conversation;
    const edits = storedEdits(draft.edits ?? [], (id) => longText?.awaitsEdit(id) ?? true);
    this.field.compose((now) => addText(now, { ...draft, edits }));
    this.attachments.receive(draft);
    const { replyTarget } = draft;
    const { state, conversation } = this.thread;
    const now = state.get();
    const isFree = !now.replyTarget && !now.edit && conversation.writing.canPost;
    if (replyTarget && isFree && !isGoneFromWindow(replyTarget, conversation.history)) {
      patch(state, { replyTarget });
    }
    // During an edit, what returned shows only once the edit is over.
    return now.edit ? 'draft' : 'composer';
  };

  draft(): MediaDraft {
    const now = keepOrphan(this.field.composing());
    const { tray, retention } = this.attachments.draft();
    const kept = draftOnClose({ text: now.text, picked: now.picked, tray, editing: now.edit });
    const edits = unsavedEdits(leaveEdit(now));
    const { replyTarget } = this.thread.state.get();
    return { ...kept, replyTarget, edits, retention, uploadError: null, uploadRefusal: null };
  }

  /** A saved edit has just been replaced by the earlier draft. A second press must not send that unread. */
  private isJustBack(): boolean {
    const { text, echo } = this.field.store.get();
    return echo !== null && text === echo.base && this.clock.now() - echo.at < READ_FIRST_MS;
  }

  private clear(): void {
    const { text } = this.field.store.get();
    this.attachments.dismissDropped();
    this.attachments.dismissNotice();
    this.field.set('', at(0), { picked: [], echo: { text, base: '', at: this.clock.now() } });
    this.field.stopTyping();
  }

  private async invoke(entry: SlashEntry, args: readonly CommandArg[]): Promise<void> {
    const { conversation, draftKey } = this.thread;
    const { drafts } = conversation;
    const { text, picked } = this.field.store.get();
    const taken = conversation.writing.slash?.invoke(entry, args);
    this.clear();
    if (!draftKey || !drafts || (await taken)) return;
    // Joined to another text, it would be posted with it, and a command there would no longer be one.
    const standing = drafts.writtenDrafts().find(({ key }) => key === draftKey);
    if (!standing?.text.trim()) drafts.handBack(draftKey, textDraft({ text, picked }));
  }

  private postAs(kind: 'text' | 'media'): void {
    const { state, conversation, list } = this.thread;
    const { text, picked } = this.field.store.get();
    const { replyTarget } = state.get();
    const extras = sendOptions(text, picked, replyTarget, conversation.writing);
    if (kind === 'media' && !this.attachments.send({ text, picked, replyTarget, extras })) return;
    list.current?.scrollToNewest();
    this.clear();
    this.cancelReply();
    if (kind === 'text') conversation.writing.send(text.trim(), extras);
  }
}
