// Secret messages as a thread shows them: opened ones like any other, the others by the reason why they are shut.
import type { RowWarning, SecretDmRow } from '../../../secretchat/messages/messageState';
import { secretThreadText } from '../../../secretchat/texts/thread';
import type { ReplyRecord } from '../../../vocabulary/chat/messages';
import type { ThreadMessage } from '../../thread/conversation';

const TEXT = secretThreadText;

/** Who wrote what can't be opened is not known: the server's word alone doesn't count. */
const NO_AUTHOR = '';

export const secretAuthorOf = ({ secretRow }: SecretDmRow): string =>
  secretRow.state === 'ok' ? secretRow.fromUserId : NO_AUTHOR;

export const isControlRow = ({ secretRow }: SecretDmRow): boolean =>
  secretRow.state === 'ok' && secretRow.kind === 'control';

/** "earlier": it may well stand further up, where nothing is loaded yet. */
type ReplyTarget = SecretDmRow | 'earlier' | undefined;

interface MemoEntry {
  readonly src: SecretDmRow;
  readonly target: ReplyTarget;
  readonly out: ThreadMessage;
}

/** What was made of each row the last time. It holds for one person and one name of the friend. */
export type SecretRowMemo = ReadonlyMap<string, MemoEntry>;

interface Viewpoint {
  readonly selfId: string;
  readonly peerName: string;
  /** There are older messages than these. */
  readonly hasMore: boolean;
}

const replyKey = (fromUserId: string, uuid: string): string => `${fromUserId}\0${uuid}`;

/** The very same message again for a row that is the same, and answers the same one. */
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
    ...(editedAt && { editedAt }),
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
  // Who has changed phones knows that the old one is gone.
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
