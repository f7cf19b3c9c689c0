// Rules for editing a sent message in the composer, until the server has stored the edit or rejected it.

import { type ComposerDraft, joinCaption, joinPicks, type UnsavedEdit } from '../../../state/stores/drafts';
import type { Mention } from '../../../vocabulary/chat/messages';
import { withKey, withoutKey } from '../../../vocabulary/maps';
import { editRejectedNotice } from '../../../vocabulary/text';
import type { Conversation, ThreadMessage } from '../conversation';
import { isGoneFromWindow, type LoadedWindow } from '../list/loadedWindow';
import { survivingMentions } from './mentionPicks';

/** One of the person's own messages, while it is edited in the composer. */
export interface EditState {
  readonly id: string;
  readonly ts: number;
  /** The composer's text before the edit, which returns when the edit ends. */
  readonly prevDraft: string;
  readonly prevPicked: readonly Mention[];
  /**
   * The text with which the edit began, if the server has it or is about to get it. An edit that still has this text
   * can be dropped without loss.
   */
  readonly savedText?: string;
  /** The version of the message that is being edited; 0 if it was never edited before. */
  readonly base: number;
  /** The full text is still loading. */
  readonly loading?: boolean;
  readonly failed?: boolean;
  /** The message was deleted meanwhile. */
  readonly gone?: boolean;
  readonly notice?: string;
}

type EditedText = Pick<Composing, 'text' | 'picked'>;

/** A saved edit to which the server has not responded yet, or that it has rejected. */
export interface SentEdit extends EditedText {
  readonly ts: number;
  readonly base: number;
  /**
   * A later edit of the same message. It is sent once this one is stored, as the two would conflict before; without a
   * connection it replaces this one at once.
   */
  readonly next?: EditedText;
  /**
   * The texts of unanswered edits that this one has replaced. The server may have stored one of them, if only its
   * response was lost.
   */
  readonly over?: readonly string[];
  /**
   * Why the edit was rejected, or "left" if the person began something else. It waits at its message until they go on
   * with it.
   */
  readonly reason?: string;
}

export interface Composing {
  readonly text: string;
  readonly picked: readonly Mention[];
  readonly edit: EditState | null;
  /** Saved edits by message id, in the order of saving. */
  readonly sent: ReadonlyMap<string, SentEdit>;
}

/** The whole text of a message, with its version where that is known. */
export interface FullText {
  readonly text: string;
  readonly base?: number | null;
}

export const LOAD_FAILED = 'Couldn’t load the full message — cancel and try again';

/**
 * Begins an edit. If the full text is missing, the edit waits for it. If an earlier edit of the message is not stored
 * yet, the new one goes on from its text.
 */
export function beginEdit(before: Composing, message: ThreadMessage, full: FullText | null): Composing {
  const { id, ts, editedAt = 0, mentions = [] } = message;
  const now = leaveEdit(before);
  const edit = { id, ts, prevDraft: now.text, prevPicked: now.picked, base: editedAt };
  const unstored = now.sent.get(id);
  if (!unstored) {
    const { text = '', base = editedAt } = full ?? {};
    return {
      ...now,
      text,
      picked: mentions,
      edit: { ...edit, savedText: text, base: base ?? editedAt, loading: full === null },
    };
  }
  const { text, picked } = unstored.next ?? unstored;
  const { reason } = unstored;
  if (reason === undefined) return { ...now, text, picked, edit: { ...edit, savedText: text } };
  const isOvertaken = reason === 'left' && editedAt > unstored.base;
  const notice = editRejectedNotice(isOvertaken ? 'stale' : reason).short;
  return { text, picked, edit: { ...edit, notice }, sent: withoutKey(now.sent, id) };
}

/** Adds the full text for which an edit waits; null if it could not be loaded. */
export function takeFullText(now: Composing, messageId: string, full: FullText | null): Composing {
  const { edit } = now;
  if (edit?.id !== messageId || !edit.loading) return now;
  if (!full) return { ...now, edit: { ...edit, loading: false, failed: true } };
  const { text, base } = full;
  return { ...now, text, edit: { ...edit, savedText: text, loading: false, base: base ?? edit.base } };
}

const withReturned = (edit: EditState, { text, picked }: EditedText): EditState => ({
  ...edit,
  prevDraft: joinCaption(edit.prevDraft, text),
  prevPicked: joinPicks(edit.prevPicked, picked),
});

/** Ends the edit, and brings back what was in the composer before. */
export function endEdit(now: Composing): Composing {
  const { edit } = now;
  return edit ? { ...now, text: edit.prevDraft, picked: edit.prevPicked, edit: null } : now;
}

export const canSaveEdit = ({ gone, loading, failed }: EditState, text: string): boolean =>
  !gone && !loading && !failed && text.trim() !== '';

/** If the edited message was deleted, no message can keep the new text, so it is added to the earlier draft. */
export function keepOrphan(now: Composing): Composing {
  const { edit, text, picked } = now;
  return edit?.gone && text !== edit.savedText ? { ...now, edit: withReturned(edit, { text, picked }) } : now;
}

/** Ends the edit because something else begins. If its text was changed, it waits at the message. */
export function leaveEdit(now: Composing): Composing {
  const { edit, text, picked, sent } = now;
  if (!edit || !canSaveEdit(edit, text) || text === edit.savedText) return endEdit(keepOrphan(now));
  const { id, ts, base } = edit;
  return endEdit({ ...now, sent: withKey(sent, id, { text, picked, ts, base, reason: 'left' }) });
}

/** The edits that the server may not have stored, for when the thread is opened again. */
export const unsavedEdits = ({ sent }: Composing): readonly UnsavedEdit[] =>
  Array.from(sent, ([messageId, { next, ...edit }]) => ({
    messageId,
    ...edit,
    // A waiting edit is no longer sent once the first one is stored, so it counts as left.
    ...(next && { ...next, reason: 'left' }),
  }));

/**
 * Ends the edit, and keeps it until the server has responded. If an earlier edit of the message is still unanswered,
 * this one waits for it.
 */
export function saveEdit(now: Composing): Composing {
  const { edit, text, picked, sent } = now;
  if (!edit) return now;
  const { id, ts, base } = edit;
  const before = sent.get(id);
  const saved = before ? { ...before, next: { text, picked } } : { text, picked, ts, base };
  return endEdit({ ...now, sent: withKey(sent, id, saved) });
}

/** The waiting edit, as the one to send now; null if none is waiting. */
const nextEdit = ({ next, ts }: SentEdit, base: number): SentEdit | null =>
  next ? { ...next, ts, base } : null;

/** The same before the server has responded to the current edit, whose text goes into `over`. */
export const overtakingEdit = (saved: SentEdit): SentEdit | null => {
  const next = nextEdit(saved, saved.base);
  return next && { ...next, over: [...(saved.over ?? []), saved.text] };
};

/**
 * With `base`, the server rejects the edit if the message was edited elsewhere since that version. Without it, the edit
 * replaces any other.
 */
export function sendEdit(
  { actions, writing }: Pick<Conversation, 'actions' | 'writing'>,
  messageId: string,
  { text, picked }: EditedText,
  base: number | undefined,
): void {
  const body = text.trim();
  const mentions = survivingMentions(body, picked, writing.mentionCandidates) ?? [];
  actions.edit?.(messageId, body, mentions, base);
}

/**
 * The edits of a stored draft. The response to some of them may have come while nobody followed it, or they waited too
 * long for a connection and were never sent. Those count as left, or they would seem to be on their way for ever.
 */
export const storedEdits = (
  edits: readonly UnsavedEdit[],
  isAwaited: (messageId: string) => boolean,
): readonly UnsavedEdit[] =>
  edits.map((edit) =>
    edit.reason === undefined && !isAwaited(edit.messageId) ? { ...edit, reason: 'left' } : edit,
  );

/** Adds a stored draft, or a text that could not be sent. During an edit, it joins the earlier draft. */
export function addText(
  before: Composing,
  { text, picked, edits = [] }: EditedText & Pick<ComposerDraft, 'edits'>,
): Composing {
  const waiting = edits.map(({ messageId, ...edit }): [string, SentEdit] => [messageId, edit]);
  const now = waiting.length > 0 ? { ...before, sent: new Map([...waiting, ...before.sent]) } : before;
  const { edit } = now;
  if (!edit) return { ...now, text: joinCaption(now.text, text), picked: joinPicks(now.picked, picked) };
  return { ...now, edit: withReturned(edit, { text, picked }) };
}

/** Replaces a text that was taken out of the composer to be continued elsewhere, such as in the camera. */
export function swapText(now: Composing, taken: string, text: string): Composing {
  const swap = (held: string) => (held === taken ? text : joinCaption(held, text));
  const { edit } = now;
  return edit
    ? { ...now, edit: { ...edit, prevDraft: swap(edit.prevDraft) } }
    : { ...now, text: swap(now.text) };
}

/**
 * Whether the server has stored the edit. A newer version alone doesn't prove it, as that may be somebody else's: the
 * text has to match, too.
 */
function isStored({ text, base }: SentEdit, message: ThreadMessage | undefined): boolean {
  if (!message || (message.editedAt ?? 0) <= base) return false;
  const saved = text.trim();
  const { body, fullLen } = message;
  return fullLen === undefined ? body === saved : fullLen === saved.length && saved.startsWith(body);
}

export interface EditSurroundings extends LoadedWindow {
  /** Why edits were rejected, by message id. */
  readonly rejections: ReadonlyMap<string, string>;
  /** The person may post, and the composer has neither a reply nor attachments. */
  readonly isFree: boolean;
}

const NO_REJECTIONS: ReadonlyMap<string, string> = new Map();

export const surroundingsOf = (
  { history, longText }: Pick<Conversation, 'history' | 'longText'>,
  isFree: boolean,
): EditSurroundings => ({
  messages: history.messages,
  hasMore: history.hasMore,
  hasMoreNewer: history.hasMoreNewer,
  rejections: longText?.editRejections ?? NO_REJECTIONS,
  isFree,
});

interface EditReview {
  readonly now: Composing;
  /** Texts to announce to the person. */
  readonly says: readonly string[];
  /** Messages whose rejection has been dealt with. */
  readonly heard: readonly string[];
  /** Messages whose waiting edit can be sent now. */
  readonly sends: readonly string[];
}

/** Checks the edits after messages or rejections have arrived. */
export function reviewEdits(now: Composing, around: EditSurroundings): EditReview {
  const { messages, rejections } = around;
  if (!now.edit && now.sent.size === 0) return { now, says: [], heard: [], sends: [] };
  const find = (messageId: string) => messages.find(({ id }) => id === messageId);
  const isGone = (id: string, ts: number) => isGoneFromWindow({ id, ts }, around);
  const says: string[] = [];
  const heard: string[] = [];
  const sends: string[] = [];
  const orphans: EditedText[] = [];
  let { edit, sent } = now;

  if (edit && isGone(edit.id, edit.ts) !== Boolean(edit.gone)) {
    edit = { ...edit, gone: !edit.gone };
    if (edit.gone) says.push('The message you were editing was deleted. Your changes can’t be saved.');
  }

  for (const [id, saved] of now.sent) {
    const message = find(id);
    const editedAt = message?.editedAt ?? 0;
    const reason = rejections.get(id);
    if (isGone(id, saved.ts)) {
      sent = withoutKey(sent, id);
      // The open edit replaces the saved one.
      if (edit?.id === id) edit = { ...edit, savedText: undefined };
      else orphans.push(saved.next ?? saved);
    } else if (isStored(saved, message)) {
      const next = nextEdit(saved, editedAt);
      sent = next ? withKey(sent, id, next) : withoutKey(sent, id);
      if (next) sends.push(id);
      if (edit?.id === id) edit = { ...edit, base: editedAt };
    } else if (reason === 'stale' && saved.over && message && editedAt <= saved.base) {
      // Waits: the version that caused the rejection has not arrived yet, and may be the person's own.
    } else if (reason === 'stale' && saved.over?.some((text) => isStored({ ...saved, text }, message))) {
      heard.push(id);
      sends.push(id);
      sent = withKey(sent, id, { ...saved, base: editedAt });
    } else if (reason !== undefined) {
      heard.push(id);
      const { text, picked } = saved.next ?? saved;
      sent = withKey(sent, id, { text, picked, ts: saved.ts, base: saved.base, reason });
      if (edit?.id !== id) continue;
      // The open edit replaces the saved one.
      sent = withoutKey(sent, id);
      const notice = editRejectedNotice(reason).short;
      edit = { ...edit, savedText: undefined, base: editedAt, notice };
    }
  }
  const same = edit === now.edit && sent === now.sent;
  const reviewed = orphans.reduce(addText, same ? now : { ...now, edit, sent });
  if (orphans.length > 0) says.push('A message that you edited was deleted. Your text is kept as a draft.');

  const refused = heard.filter((id) => sent.get(id)?.reason !== undefined);
  if (refused.length === 0) return { now: reviewed, says, heard, sends };
  // An edit is opened again only if nothing is being written. Otherwise the person's next words would end up in the old
  // message, for everybody to read.
  const isFree = around.isFree && !edit && reviewed.text.trim() === '';
  const reopened = isFree ? refused.map(find).find((message) => message !== undefined) : undefined;
  if (!reopened) {
    says.push('An edit couldn’t be saved. It waits at its message.');
    return { now: reviewed, says, heard, sends };
  }
  const { reason = '' } = sent.get(reopened.id)!;
  says.push(editRejectedNotice(reason).full);
  return { now: beginEdit(reviewed, reopened, null), says, heard, sends };
}
