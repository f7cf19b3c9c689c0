// What editing a sent message does to the composer, until the server has stored the edit or refused it.

import { type ComposerDraft, joinCaption, joinPicks, type UnsavedEdit } from '../../../state/stores/drafts';
import type { Mention } from '../../../vocabulary/chat/messages';
import { withKey, withoutKey } from '../../../vocabulary/maps';
import { editRejectedNotice } from '../../../vocabulary/text';
import type { Conversation, ThreadMessage } from '../conversation';
import { isGoneFromWindow, type LoadedWindow } from '../list/loadedWindow';
import { survivingMentions } from './mentionPicks';

/** An own message being edited in the composer. */
export interface EditState {
  readonly id: string;
  readonly ts: number;
  /** What stood in the composer before; comes back when the edit ends. */
  readonly prevDraft: string;
  readonly prevPicked: readonly Mention[];
  /** The text that it began with, where the server has that or will: who stops there loses nothing. */
  readonly savedText?: string;
  /** The version that the edit rests on; 0 for a message never edited. */
  readonly base: number;
  /** The full text is still being fetched. */
  readonly loading?: boolean;
  readonly failed?: boolean;
  /** The message was deleted meanwhile. */
  readonly gone?: boolean;
  readonly notice?: string;
}

type EditedText = Pick<Composing, 'text' | 'picked'>;

/** A saved edit of which the server has said nothing yet, or that it refused. */
export interface SentEdit extends EditedText {
  readonly ts: number;
  readonly base: number;
  /**
   * What was saved over it since. It goes out once this one is stored, as the two would be in conflict before; without a
   * connection it takes the place of this one at once.
   */
  readonly next?: EditedText;
  /** Texts that gave way to it unanswered: the server may have stored one of them, and only the answer was lost. */
  readonly over?: readonly string[];
  /** Why it was refused, or that it was left. It waits at its message until the person takes it up again. */
  readonly reason?: string;
}

export interface Composing {
  readonly text: string;
  readonly picked: readonly Mention[];
  readonly edit: EditState | null;
  /** By message, in the order of saving. */
  readonly sent: ReadonlyMap<string, SentEdit>;
}

/** A message's whole text, and the version that it belongs to where that is known. */
export interface FullText {
  readonly text: string;
  readonly base?: number | null;
}

export const LOAD_FAILED = 'Couldn’t load the full message — cancel and try again';

/**
 * Without its full text the edit waits for it. An edit that the server hasn't stored is what the person last made of
 * the message, and so goes on from there.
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
  const notice = editRejectedNotice(reason, 'send', 'short');
  return { text, picked, edit: { ...edit, notice }, sent: withoutKey(now.sent, id) };
}

/** Takes the full text that an edit waits for; null when it could not be had. */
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

/** Puts back what stood in the composer before the edit. */
export function endEdit(now: Composing): Composing {
  const { edit } = now;
  return edit ? { ...now, text: edit.prevDraft, picked: edit.prevPicked, edit: null } : now;
}

export const canSaveEdit = ({ gone, loading, failed }: EditState, text: string): boolean =>
  !gone && !loading && !failed && text.trim() !== '';

/** No message can keep what was written for one that was deleted: it joins what stood there before. */
export function keepOrphan(now: Composing): Composing {
  const { edit, text, picked } = now;
  return edit?.gone && text !== edit.savedText ? { ...now, edit: withReturned(edit, { text, picked }) } : now;
}

/** Ends the edit because something else begins. What was written in it waits at its message. */
export function leaveEdit(now: Composing): Composing {
  const { edit, text, picked, sent } = now;
  if (!edit || !canSaveEdit(edit, text) || text === edit.savedText) return endEdit(keepOrphan(now));
  const { id, ts, base } = edit;
  return endEdit({ ...now, sent: withKey(sent, id, { text, picked, ts, base, reason: 'left' }) });
}

/** The edits that the server isn't known to have, for when the thread is opened again. */
export const unsavedEdits = ({ sent }: Composing): readonly UnsavedEdit[] =>
  Array.from(sent, ([messageId, { next, ...edit }]) => ({
    messageId,
    ...edit,
    // Nobody sends it any more once the first one is stored.
    ...(next && { ...next, reason: 'left' }),
  }));

/** Ends the edit and remembers it, should the server refuse it. It can be sent unless it has to wait for another. */
export function saveEdit(now: Composing): Composing {
  const { edit, text, picked, sent } = now;
  if (!edit) return now;
  const { id, ts, base } = edit;
  const before = sent.get(id);
  const saved = before ? { ...before, next: { text, picked } } : { text, picked, ts, base };
  return endEdit({ ...now, sent: withKey(sent, id, saved) });
}

/** The edit that waited for this one takes its place. */
export const nextEdit = ({ next, ts }: SentEdit, base: number): SentEdit | null =>
  next ? { ...next, ts, base } : null;

/** It does so before the server has answered this one. */
export const overtakingEdit = (saved: SentEdit): SentEdit | null => {
  const next = nextEdit(saved, saved.base);
  return next && { ...next, over: [...(saved.over ?? []), saved.text] };
};

/** Without a version the server takes it over any other; else it refuses it if the message was edited elsewhere since. */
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

/** Takes a stored draft, or what a send could not deliver; during an edit it waits with the earlier draft. */
export function takeBack(
  before: Composing,
  { text, picked, edits = [] }: EditedText & Pick<ComposerDraft, 'edits'>,
): Composing {
  const waiting = edits.map(({ messageId, ...edit }): [string, SentEdit] => [messageId, edit]);
  const now = waiting.length > 0 ? { ...before, sent: new Map([...waiting, ...before.sent]) } : before;
  const { edit } = now;
  if (!edit) return { ...now, text: joinCaption(now.text, text), picked: joinPicks(now.picked, picked) };
  return { ...now, edit: withReturned(edit, { text, picked }) };
}

/** Puts a text in the place of one that was taken out of the composer to be gone on with elsewhere. */
export function swapText(now: Composing, taken: string, text: string): Composing {
  const swap = (held: string) => (held === taken ? text : joinCaption(held, text));
  const { edit } = now;
  return edit
    ? { ...now, edit: { ...edit, prevDraft: swap(edit.prevDraft) } }
    : { ...now, text: swap(now.text) };
}

/** Somebody else's newer edit confirms nothing: the message has to carry the saved text. */
function isStored({ text, base }: SentEdit, message: ThreadMessage | undefined): boolean {
  if (!message || (message.editedAt ?? 0) <= base) return false;
  const saved = text.trim();
  const { body, fullLen } = message;
  return fullLen === undefined ? body === saved : fullLen === saved.length && saved.startsWith(body);
}

export interface EditSurroundings extends LoadedWindow {
  /** The reason of each refused edit, by message. */
  readonly rejections: ReadonlyMap<string, string>;
  /** The person may post, and is about nothing else that the composer doesn't show in its text. */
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
  /** For the screen reader. */
  readonly says: readonly string[];
  /** The rejections that were taken over. */
  readonly heard: readonly string[];
  /** The messages of which the waiting edit can be sent now. */
  readonly sends: readonly string[];
}

const NAMED_REASONS: ReadonlySet<string> = new Set(['stale', 'too-long', 'throttled']);

/** Looks after the edits when messages or rejections have come. */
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
      // What is being written now replaces it.
      if (edit?.id === id) edit = { ...edit, savedText: undefined };
      else orphans.push(saved.next ?? saved);
    } else if (isStored(saved, message)) {
      const next = nextEdit(saved, editedAt);
      sent = next ? withKey(sent, id, next) : withoutKey(sent, id);
      if (next) sends.push(id);
      if (edit?.id === id) edit = { ...edit, base: editedAt };
    } else if (reason === 'stale' && saved.over && message && editedAt <= saved.base) {
      // The newer version has yet to come, and may be the person's own.
    } else if (reason === 'stale' && saved.over?.some((text) => isStored({ ...saved, text }, message))) {
      heard.push(id);
      sends.push(id);
      sent = withKey(sent, id, { ...saved, base: editedAt });
    } else if (reason !== undefined) {
      heard.push(id);
      const { text, picked } = saved.next ?? saved;
      sent = withKey(sent, id, { text, picked, ts: saved.ts, base: saved.base, reason });
      if (edit?.id !== id) continue;
      // What is being written now replaces it.
      sent = withoutKey(sent, id);
      const notice = editRejectedNotice(reason, 'send', 'short');
      edit = { ...edit, savedText: undefined, base: editedAt, notice };
    }
  }
  const same = edit === now.edit && sent === now.sent;
  const reviewed = orphans.reduce(takeBack, same ? now : { ...now, edit, sent });
  if (orphans.length > 0) says.push('A message that you edited was deleted. Your text is kept as a draft.');

  const refused = heard.filter((id) => sent.get(id)?.reason !== undefined);
  if (refused.length === 0) return { now: reviewed, says, heard, sends };
  // Whoever is writing goes on: their next words would end up in the old message, before everybody's eyes.
  const isFree = around.isFree && !edit && reviewed.text.trim() === '';
  const reopened = isFree ? refused.map(find).find((message) => message !== undefined) : undefined;
  if (!reopened) {
    says.push('An edit couldn’t be saved. It waits at its message.');
    return { now: reviewed, says, heard, sends };
  }
  const { reason = '' } = sent.get(reopened.id)!;
  says.push(
    `${NAMED_REASONS.has(reason) ? 'Your edit wasn’t saved. ' : ''}${editRejectedNotice(reason, 'send')}`,
  );
  return { now: beginEdit(reviewed, reopened, null), says, heard, sends };
}
