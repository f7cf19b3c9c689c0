// Turns secret messages into rows of a thread. A message that can't be opened shows the reason in place of its text.
import type { RowWarning, SecretDmRow } from '../../../secretchat/messages/messageState';
import { secretThreadText } from '../../../secretchat/texts/thread';
import type { ReplyRecord } from '../../../vocabulary/chat/messages';
import type { ThreadMessage } from '../../thread/conversation';

const TEXT = secretThreadText;

/** The author of a message that can't be opened. Only the server names one, and it isn't trusted. */
const NO_AUTHOR = '';

export const secretAuthorOf = ({ secretRow }: SecretDmRow): string =>
  secretRow.state === 'ok' ? secretRow.fromUserId : NO_AUTHOR;

export const isControlRow = ({ secretRow }: SecretDmRow): boolean =>
  secretRow.state === 'ok' && secretRow.kind === 'control';

/** "earlier": the quoted message is probably older than those that are loaded. */
type ReplyTarget = SecretDmRow | 'earlier' | undefined;

interface MemoEntry {
  readonly src: SecretDmRow;
  readonly target: ReplyTarget;
  readonly out: ThreadMessage;
}

/** The rows that were made the last time, by message id. Valid for one account and one name of the friend. */
export type SecretRowMemo = ReadonlyMap<string, MemoEntry>;

interface Viewpoint {
  readonly selfId: string;
  readonly peerName: string;
  /** Older messages are not loaded yet. */
  readonly hasMore: boolean;
}

const replyKey = (fromUserId: string, uuid: string): string => `${fromUserId}\0${uuid}`;

/** Returns the same object for a row as before, unless the row or the message that it replies to has changed. */
export function secretThreadRows(
  rows: readonly SecretDmRow[],
  viewpoint: Viewpoint,
  before?: SecretRowMemo,
): { readonly rows: readonly ThreadMessage[]; readonly memo: SecretRowMemo } {
  const quotable = new Map<string, SecretDmRow>();
  for (const row of rows) {
    const { secretRow } = row;
    if (secretRow.state !== 'ok' || secretRow.kind === 'control') continue;
    quotable.set(replyKey(secretRow.fromUserId, secretRow.uuid), row);
  }
  const memo = new Map<string, MemoEntry>();
  const shown = rows.map((src) => {
    const replyTo = src.secretRow.state === 'ok' ? src.secretRow.replyTo : undefined;
    const target: ReplyTarget =
      replyTo &&
      (quotable.get(replyKey(replyTo.fromUserId, replyTo.uuid)) ??
        (viewpoint.hasMore ? 'earlier' : undefined));
    const known = before?.get(src.id);
    const isSame = known?.src === src && known.target === target;
    const entry = isSame ? known : { src, target, out: threadMessage(src, target, viewpoint) };
    memo.set(src.id, entry);
    return entry.out;
  });
  return { rows: shown, memo };
}

function threadMessage(
  row: SecretDmRow,
  target: ReplyTarget,
  { selfId, peerName }: Viewpoint,
): ThreadMessage {
  const { id, ts, reactions, editedAt, pinnedAt, leaving, secretRow } = row;
  const fromUserId = secretAuthorOf(row);
  const base = {
    id,
    fromUserId,
    ts,
    ...(reactions && { reactions }),
    // The server can't call a first version edited: its author signed what it is.
    ...(editedAt && secretRow.kind !== 'send' && { editedAt }),
    ...(pinnedAt && { pinnedAt }),
    ...(leaving && { leaving }),
  };
  if (secretRow.state !== 'ok') {
    const unopened = secretRow.red ? 'red' : 'muted';
    return { ...base, body: TEXT.row(secretRow.state, row.fromUserId === selfId), sealed: { unopened } };
  }
  if (secretRow.kind === 'control') {
    const who = fromUserId === selfId ? 'You' : peerName;
    const body = TEXT.forwarding.line(who, secretRow.allowForwardOut);
    return { ...base, body, sealed: { system: true } };
  }
  const { replyTo, forwardedFrom, warnings } = secretRow;
  const quoted = target === 'earlier' ? undefined : target;
  // A warning about the person's own removed device tells them nothing new.
  const isOldNews = (warning: RowWarning) => warning === 'removed-device' && fromUserId === selfId;
  const notes = warnings.filter((warning) => !isOldNews(warning)).map((warning) => TEXT.warning[warning]);
  if (forwardedFrom) notes.push(TEXT.forwardedTip);
  return {
    ...base,
    body: row.body,
    ...(replyTo && { replyTo: quoteOf(quoted) }),
    sealed: {
      ...(notes.length > 0 && { note: notes.join('\n') }),
      ...(forwardedFrom && { forwardedLine: TEXT.forwardedFrom(forwardedFrom) }),
      ...(replyTo && !quoted && { replyMissing: target ? TEXT.replyEarlier : TEXT.replyMissing }),
    },
  };
}

const quoteOf = (target: SecretDmRow | undefined): ReplyRecord =>
  target ? { id: target.id, fromUserId: secretAuthorOf(target), body: target.body } : { id: '' };
