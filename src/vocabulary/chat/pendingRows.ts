// Messages that the server has not confirmed yet, as rows of their thread. Every function that changes rows returns the
// same object when nothing changed.
import type { Attachment } from '../files/media';
import { withKey, withoutKey } from '../maps';
import type { ChatMessage } from './messages';
import type { Frame, OutboxEntry } from './outbox';
import { CHAT_REJECT_REASONS, DM_REJECT_REASONS } from './rejectReasons';
import { dmFailureLabel, type SendFailureCode, type SendFailureReason } from './sendFailures';
import { DM_ACK_TIMEOUT_MS } from './timing';

export interface PendingSend {
  readonly nonce: string;
  /** The other user's, the group's or the channel's id. */
  readonly conversation: string;
  /** Channel sends only. */
  readonly communityId?: string;
  readonly body: string;
  readonly queuedAt: number;
  /** The frame's other fields, so that a retry sends the same message again. */
  readonly extra?: Readonly<Record<string, unknown>>;
  readonly failed?: SendFailureReason;
  readonly sentId?: string;
  readonly sentTs?: number;
}

/** The rows of each conversation; a conversation without rows has no entry. */
export type PendingRows = ReadonlyMap<string, readonly PendingSend[]>;

export type PendingRowStatus = 'sent' | 'failed' | 'sending';

const PENDING_ID_PREFIX = 'pending:';
export const WAITING_FOR_CONNECTION = 'Waiting for connection…';
/** Shown for an action without a connection, other than sending a message. */
export const HAPPENS_ONCE_ONLINE =
  'Waiting for the connection — this will happen once Rozerivu is back online.';
/** Shown when actions made offline were dropped: they had waited for a day, or the queue was full. */
export const NEVER_HAPPENED =
  'Not all that you did without a connection could be kept. Check your last changes, and make them again.';
/** Shown when the connection broke during an action or a message that must not be repeated automatically. */
export const MAY_HAVE_HAPPENED =
  'The connection broke. Check whether your last message or change has arrived before you repeat it.';
/** Shown when the conversation of an unsent message is gone: no longer friends, or the group or channel was left. */
export const UNSENT_GONE = "Couldn't send — that conversation is no longer available";
/** Shown beside a button that sends only while there is a connection. */
export const SEND_ONCE_ONLINE = 'Waiting for the connection — you can send once Rozerivu is back online.';

export const DM_SEND_FAILURES: readonly SendFailureCode[] = [
  ...new Set<SendFailureCode>([...DM_REJECT_REASONS, ...CHAT_REJECT_REASONS]),
  'timeout',
  'outbox-dropped',
  'secret-held',
  'secret-stale',
  'secret-blocked',
];

export const pendingIdFor = (nonce: string): string => PENDING_ID_PREFIX + nonce;

export const pendingNonceOf = (rowId: string): string | undefined =>
  rowId.startsWith(PENDING_ID_PREFIX) ? rowId.slice(PENDING_ID_PREFIX.length) : undefined;

export const pendingRowStatus = (row: Pick<PendingSend, 'sentId' | 'failed'>): PendingRowStatus =>
  row.sentId !== undefined ? 'sent' : row.failed !== undefined ? 'failed' : 'sending';

export function pendingRowLabel(row: Pick<PendingSend, 'sentId' | 'failed'>): string {
  if (row.sentId !== undefined) return 'Sent';
  return row.failed !== undefined ? dmFailureLabel(row.failed) : 'Sending…';
}

/** Pending rows sort after all loaded messages, even when this device's clock is behind the server's. */
export const pendingRowTs = (queuedAt: number, newestOtherTs: number): number =>
  Math.max(queuedAt, newestOtherTs + 1);

/** `liveSince` is absent while the gateway is not live: time offline never counts. */
export const sendIsOverdue = (
  writtenAt: number | undefined,
  now: number,
  liveSince: number | undefined,
  timeoutMs: number = DM_ACK_TIMEOUT_MS,
): boolean =>
  writtenAt !== undefined && liveSince !== undefined && now - Math.max(writtenAt, liveSince) >= timeoutMs;

export const withPendingRows = (
  rows: PendingRows,
  conversation: string,
  list: readonly PendingSend[],
): PendingRows => (list.length > 0 ? withKey(rows, conversation, list) : withoutKey(rows, conversation));

/** The row of a message that the server has stored; it stays until the message itself is loaded. */
export function asSentRow(row: PendingSend, message: Pick<ChatMessage, 'id' | 'ts'>): PendingSend {
  const { failed: _, ...rest } = row;
  return { ...rest, sentId: message.id, sentTs: message.ts };
}

/**
 * Settles the rows whose stored message is in a history page. When the connection broke after the server stored a
 * message but before its echo came, only the page tells that it arrived; without this it would be posted twice. `mine`
 * are the page's own messages, and `isIt` says whether one of them is what a row sent. Call it before merging each page,
 * and `retireSettledPending` after.
 */
export function settleStored(
  rows: readonly PendingSend[],
  mine: readonly ChatMessage[],
  isIt: (row: PendingSend, message: ChatMessage) => boolean,
): readonly PendingSend[] {
  const left = new Set(mine);
  const next = rows.map((row) => {
    const message = row.sentId === undefined ? [...left].find((one) => isIt(row, one)) : undefined;
    if (!message) return row;
    left.delete(message);
    return asSentRow(row, message);
  });
  return left.size < mine.length ? next : rows;
}

/** Whether a message has the row's text and attachments. Pages hold only the start of a long text. */
export function saysTheSame({ body, extra }: PendingSend, message: ChatMessage): boolean {
  const idsOf = (attachments: unknown) =>
    ((attachments ?? []) as readonly Attachment[]).map(({ mediaId }) => mediaId).join();
  const [text, stored] = [body.trim(), message.body.trim()];
  const isText = message.fullLen === undefined ? text === stored : text.startsWith(stored);
  return isText && idsOf(extra?.attachments) === idsOf(message.attachments);
}

/** Drops the sent rows whose message is loaded, or stands further up than the newest loaded one. */
export function retireSettledPending(
  rows: readonly PendingSend[],
  loadedIds: ReadonlySet<string>,
  newestTs?: number,
): readonly PendingSend[] {
  const kept = rows.filter(
    ({ sentId, sentTs }) =>
      sentId === undefined ||
      !(loadedIds.has(sentId) || (newestTs !== undefined && sentTs !== undefined && sentTs < newestTs)),
  );
  return kept.length === rows.length ? rows : kept;
}

export function retireDeletedPending(rows: PendingRows, messageId: string): PendingRows {
  for (const [conversation, list] of rows) {
    const kept = list.filter((row) => row.sentId !== messageId);
    if (kept.length < list.length) return withPendingRows(rows, conversation, kept);
  }
  return rows;
}

export type SendFrameType = 'dm-send' | 'group-send' | 'channel-send';

const CONVERSATION_FIELD: Record<SendFrameType, string> = {
  'dm-send': 'toUserId',
  'group-send': 'groupId',
  'channel-send': 'channelId',
};

const isSendType = (type: string): type is SendFrameType => Object.hasOwn(CONVERSATION_FIELD, type);

/** The nonce of a text that the server answers with its stored message; none for any other frame. */
export const confirmedNonce = ({ type, clientNonce }: Frame): string | undefined =>
  isSendType(type) && typeof clientNonce === 'string' && clientNonce !== '' ? clientNonce : undefined;

/** A key shared by the messages of one conversation, which have to arrive in order. */
export const sendPlace = (frame: Frame): string | undefined =>
  isSendType(frame.type) && confirmedNonce(frame) !== undefined
    ? `${frame.type} ${frame[CONVERSATION_FIELD[frame.type]]}`
    : undefined;

function rowOfFrame({ msg, queuedAt, failed }: OutboxEntry, type: SendFrameType): PendingSend | undefined {
  if (msg.type !== type) return undefined;
  const { type: _, clientNonce: __, body, [CONVERSATION_FIELD[type]]: conversation, ...rest } = msg;
  const nonce = confirmedNonce(msg);
  if (nonce === undefined || typeof conversation !== 'string') return undefined;
  const { communityId, ...channelExtra } = rest;
  const extra = type === 'channel-send' ? channelExtra : rest;
  return {
    nonce,
    conversation,
    ...(type === 'channel-send' && typeof communityId === 'string' ? { communityId } : {}),
    body: typeof body === 'string' ? body : '',
    queuedAt,
    ...(Object.keys(extra).length > 0 ? { extra } : {}),
    ...(failed === undefined ? {} : { failed }),
  };
}

/** Adds a row for each message of the outbox that has none; `onExisting` changes the rows that are there. */
function foldOutbox(
  rows: PendingRows,
  entries: readonly OutboxEntry[],
  type: SendFrameType,
  onMissing: (row: PendingSend) => PendingSend,
  onExisting: (row: PendingSend) => PendingSend,
): PendingRows {
  const next = new Map(rows);
  const grown = new Set<string>();
  let changed = false;
  for (const entry of entries) {
    const row = rowOfFrame(entry, type);
    if (!row) continue;
    const list = next.get(row.conversation) ?? [];
    const existing = list.find((r) => r.nonce === row.nonce);
    if (!existing) {
      next.set(row.conversation, [...list, onMissing(row)]);
      grown.add(row.conversation);
      changed = true;
      continue;
    }
    const replaced = onExisting(existing);
    if (replaced === existing) continue;
    next.set(
      row.conversation,
      list.map((r) => (r === existing ? replaced : r)),
    );
    changed = true;
  }
  if (!changed) return rows;
  for (const conversation of grown) {
    const list = next.get(conversation) ?? [];
    next.set(
      conversation,
      [...list].sort((a, b) => a.queuedAt - b.queuedAt),
    );
  }
  return next;
}

/** Brings the sends that waited in the saved outbox back as rows. */
export const mergeRestoredPending = (
  rows: PendingRows,
  entries: readonly OutboxEntry[],
  type: SendFrameType = 'dm-send',
): PendingRows =>
  foldOutbox(
    rows,
    entries,
    type,
    (row) => row,
    (row) => row,
  );

/** Marks the messages that the outbox has given up as failed, and adds a row for those without one. */
export function markOutboxDropped(
  rows: PendingRows,
  entries: readonly OutboxEntry[],
  type: SendFrameType = 'dm-send',
): PendingRows {
  const drop = (row: PendingSend): PendingSend => ({ ...row, failed: 'outbox-dropped' });
  const settled = (row: PendingSend) =>
    row.sentId !== undefined || (row.failed !== undefined && row.failed !== 'timeout');
  return foldOutbox(rows, entries, type, drop, (row) => (settled(row) ? row : drop(row)));
}
