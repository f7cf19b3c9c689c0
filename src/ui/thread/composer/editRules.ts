// What editing a sent message does to the composer, until the server has stored the edit or refused it.

import { type ComposerDraft, joinCaption, joinPicks } from '../../../state/stores/drafts';
import type { Mention } from '../../../vocabulary/chat/messages';
import { pruneWhere, withKey, withoutKey } from '../../../vocabulary/maps';
import { editRejectedNotice } from '../../../vocabulary/text';
import type { ThreadMessage } from '../conversation';
import { isGoneFromWindow, type LoadedWindow } from '../list/loadedWindow';

/** An own message being edited in the composer. */
export interface EditState {
  readonly id: string;
  readonly ts: number;
  /** What stood in the composer before; comes back when the edit ends. */
  readonly prevDraft: string;
  readonly prevPicked: readonly Mention[];
  /** The version that the edit rests on; 0 for a message never edited. */
  readonly base: number;
  /** The full text is still being fetched. */
  readonly loading?: boolean;
  readonly failed?: boolean;
  /** The message was deleted meanwhile. */
  readonly gone?: boolean;
  readonly notice?: string;
}

/** A saved edit of which the server has said nothing yet, or that it refused. */
export interface SentEdit {
  readonly text: string;
  readonly picked: readonly Mention[];
  readonly ts: number;
  readonly base: number;
  /** Why it was refused. */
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

/** Without its full text the edit waits for it. */
export function beginEdit(now: Composing, message: ThreadMessage, full: FullText | null): Composing {
  const { id, ts, editedAt = 0, mentions = [] } = message;
  const { prevDraft, prevPicked } = now.edit ?? { prevDraft: now.text, prevPicked: now.picked };
  const edit: EditState = {
    id,
    ts,
    prevDraft,
    prevPicked,
    base: full?.base ?? editedAt,
    loading: full === null,
  };
  return { ...now, text: full?.text ?? '', picked: mentions, edit };
}

/** Takes the full text that an edit waits for; null when it could not be had. */
export function takeFullText(now: Composing, messageId: string, full: FullText | null): Composing {
  const { edit } = now;
  if (edit?.id !== messageId || !edit.loading) return now;
  if (!full) return { ...now, edit: { ...edit, loading: false, failed: true } };
  return { ...now, text: full.text, edit: { ...edit, loading: false, base: full.base ?? edit.base } };
}

/** Puts back what stood in the composer before the edit. */
export function endEdit(now: Composing): Composing {
  const { edit } = now;
  return edit ? { ...now, text: edit.prevDraft, picked: edit.prevPicked, edit: null } : now;
}

export const canSaveEdit = ({ gone, loading, failed }: EditState, text: string): boolean =>
  !gone && !loading && !failed && text.trim() !== '';

/** Ends the edit and remembers it, should the server refuse it. */
export function saveEdit(now: Composing): Composing {
  const { edit, text, picked, sent } = now;
  if (!edit) return now;
  const { id, ts, base } = edit;
  return endEdit({ ...now, sent: withKey(withoutKey(sent, id), id, { text, picked, ts, base }) });
}

/** Takes back what a send could not deliver; during an edit it waits with the earlier draft. */
export function takeBack(
  now: Composing,
  { text, picked }: Pick<ComposerDraft, 'text' | 'picked'>,
): Composing {
  const { edit } = now;
  if (!edit) return { ...now, text: joinCaption(now.text, text), picked: joinPicks(now.picked, picked) };
  const prevDraft = joinCaption(edit.prevDraft, text);
  return { ...now, edit: { ...edit, prevDraft, prevPicked: joinPicks(edit.prevPicked, picked) } };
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
  readonly canPost: boolean;
}

interface EditReview {
  readonly now: Composing;
  /** For the screen reader. */
  readonly says: readonly string[];
  /** The rejections that were taken over. */
  readonly heard: readonly string[];
}

const NAMED_REASONS: ReadonlySet<string> = new Set(['stale', 'too-long', 'throttled']);

/** Looks after the edits when messages or rejections have come, or an edit has ended. */
export function reviewEdits(now: Composing, around: EditSurroundings): EditReview {
  const { messages, rejections, canPost } = around;
  if (!now.edit && now.sent.size === 0) return { now, says: [], heard: [] };
  const find = (messageId: string) => messages.find(({ id }) => id === messageId);
  const isGone = (id: string, ts: number) => isGoneFromWindow({ id, ts }, around);
  const says: string[] = [];

  let { edit } = now;
  if (edit && isGone(edit.id, edit.ts) !== Boolean(edit.gone)) {
    edit = { ...edit, gone: !edit.gone };
    if (edit.gone) says.push('The message you were editing was deleted. Your changes can’t be saved.');
  }

  let sent = pruneWhere(
    now.sent,
    (saved, id) => isGone(id, saved.ts) || (saved.reason === undefined && isStored(saved, find(id))),
  );
  const heard = [...sent.keys()].filter((id) => rejections.has(id));
  for (const id of heard) sent = withKey(sent, id, { ...sent.get(id)!, reason: rejections.get(id)! });

  if (edit) {
    const { id } = edit;
    // It is being edited once more, which replaces what was refused.
    if (sent.get(id)?.reason !== undefined) sent = withoutKey(sent, id);
    if (heard.some((other) => other !== id)) {
      says.push('An edit couldn’t be saved — it reopens when you finish this one.');
    }
  }
  const same = edit === now.edit && sent === now.sent;
  const reviewed = same ? now : { ...now, edit, sent };

  // One whose message is not loaded at the moment waits until it is.
  const reopens = !edit && canPost && [...sent].find(([id, { reason }]) => reason !== undefined && find(id));
  if (!reopens) return { now: reviewed, says, heard };
  const [id, { text, picked, reason = '' }] = reopens;
  const { ts, editedAt = 0 } = find(id)!;
  const notice = editRejectedNotice(reason, 'send', 'short');
  says.push(
    `${NAMED_REASONS.has(reason) ? 'Your edit wasn’t saved. ' : ''}${editRejectedNotice(reason, 'send')}`,
  );
  return {
    now: {
      text,
      picked,
      edit: { id, ts, prevDraft: now.text, prevPicked: now.picked, base: editedAt, notice },
      sent: withoutKey(sent, id),
    },
    says,
    heard,
  };
}
