// Decides what a thread lists, and in which order.
import type { PrivateReply } from '../../../gateway/chats/privateReplies';
import type { CallEvent } from '../../../vocabulary/callRows';
import type { PendingSend } from '../../../vocabulary/chat/pendingRows';
import { inLoadedWindow, latchedExemptions } from '../../../vocabulary/chat/seenBy';
import { isTerminalPhase, type TransferView } from '../../../vocabulary/files/transfers';
import { uploadingThreadRow } from '../attach/uploadingRow';
import type { Upload } from '../attach/useUpload';
import type { UnsentMessages } from '../conversation';
import type { LoadedWindow } from './loadedWindow';
import { groupedRows } from './rowGroups';
import type { ThreadItem, ThreadRow } from './threadRow';
import { isFailed, type PendingThreadRow, pendingThreadRows } from './unsentRows';

export interface TimelineInput extends LoadedWindow {
  readonly selfUserId: string;
  readonly transfers?: readonly TransferView[];
  /** The transfers that stay listed, even outside the loaded messages. */
  readonly latched: ReadonlySet<string>;
  readonly calls?: readonly CallEvent[];
  readonly privateReplies?: readonly PrivateReply[];
  readonly unsent: readonly PendingSend[];
  /** The message whose media are being uploaded. */
  readonly upload?: Upload | null;
  readonly wordings?: UnsentMessages['wordings'];
  /** The local midnight at which today began. */
  readonly today: number;
}

const NONE: readonly never[] = [];

/** Adds the running transfers to those that stay listed. Otherwise they would vanish when they end. */
export const latchTransfers = (
  latched: ReadonlySet<string>,
  transfers: readonly TransferView[] = NONE,
): ReadonlySet<string> =>
  latchedExemptions(
    latched,
    transfers,
    ({ transferId }) => transferId,
    ({ phase, superseded }) => !superseded && !isTerminalPhase(phase),
  );

function worded(row: PendingThreadRow, { wordings }: TimelineInput): PendingThreadRow {
  const wording = wordings?.get(row.nonce);
  return wording ? { ...row, ...wording } : row;
}

/** With its quote, as the conversation would otherwise move when the server sends the message with it. */
function quoting(row: PendingThreadRow, { messages }: TimelineInput): PendingThreadRow {
  const replyTo = row.replyToId && messages.findLast(({ id }) => id === row.replyToId);
  return replyTo ? { ...row, replyTo } : row;
}

/** Keeps its input, so that the next timeline is only computed from the first change on. */
export interface Timeline {
  readonly input: TimelineInput;
  /** Newest first. */
  readonly rows: readonly ThreadRow[];
}

interface Timed {
  readonly ts: number;
}

/** The time of the earliest item that is in only one of the two lists. */
function changedSince(before: readonly Timed[] = NONE, now: readonly Timed[] = NONE): number {
  if (before === now) return Number.POSITIVE_INFINITY;
  const [old, current] = [new Set(before), new Set(now)];
  const changed = [...before.filter((row) => !current.has(row)), ...now.filter((row) => !old.has(row))];
  return Math.min(...changed.map(({ ts }) => ts));
}

/** How many of the first messages are listed as before, together with everything between them. */
function unchangedMessages(input: TimelineInput, last: Timeline | null): number {
  const before = last?.input;
  const sameRest =
    before &&
    before.selfUserId === input.selfUserId &&
    before.today === input.today &&
    before.hasMore === input.hasMore &&
    before.hasMoreNewer === input.hasMoreNewer &&
    before.latched === input.latched;
  if (!sameRest) return 0;
  const { messages } = input;
  const since = Math.min(
    changedSince(before.transfers, input.transfers),
    changedSince(before.calls, input.calls),
    changedSince(before.privateReplies, input.privateReplies),
  );
  let count = 0;
  while (messages[count] && messages[count] === before.messages[count] && messages[count]!.ts < since)
    count++;
  return count;
}

const lastTsOf = (items: readonly ThreadItem[]): number =>
  items.reduce((last, { item }) => Math.max(last, item.ts), 0);

/** The items from that message on, oldest first. */
function itemsFrom(start: number, input: TimelineInput): ThreadItem[] {
  const { messages, selfUserId, hasMore, hasMoreNewer } = input;
  const startTs = start > 0 ? messages[start]!.ts : Number.NEGATIVE_INFINITY;
  const newest = hasMoreNewer ? messages.at(-1)?.ts : undefined;
  const loaded = <R extends { readonly ts: number }>(rows: readonly R[] = NONE, keep?: (row: R) => boolean) =>
    inLoadedWindow(rows, messages[0]?.ts, hasMore, keep, newest).filter(({ ts }) => ts >= startTs);

  const items: ThreadItem[] = [];
  for (let i = start; i < messages.length; i++) items.push({ kind: 'msg', item: messages[i]! });
  const files = loaded(input.transfers, ({ transferId }) => input.latched.has(transferId));
  for (const item of files) if (!item.superseded) items.push({ kind: 'file', item });
  for (const item of loaded(input.calls)) items.push({ kind: 'call', item });
  for (const item of loaded(input.privateReplies)) items.push({ kind: 'private', item });

  const add = (...rows: readonly PendingThreadRow[]) => {
    for (const row of rows) items.push({ kind: 'pending', item: quoting(worded(row, input), input) });
  };
  const onTheirWay = input.unsent.filter((send) => !isFailed(send));
  add(...pendingThreadRows(onTheirWay, selfUserId, lastTsOf(items)));
  // Below the texts that are written meanwhile, as the server gets those first.
  if (input.upload) add(uploadingThreadRow(input.upload, selfUserId, lastTsOf(items)));
  // Stay below everything until the person decides about them.
  add(...pendingThreadRows(input.unsent.filter(isFailed), selfUserId, lastTsOf(items)));
  return items.sort((a, b) => a.item.ts - b.item.ts);
}

export function timelineOf(input: TimelineInput, last: Timeline | null = null): Timeline {
  // The last unchanged message, since the row after it depends on it.
  const joint = unchangedMessages(input, last) - 1;
  if (!last || joint <= 0) return { input, rows: groupedRows(itemsFrom(0, input), input.today) };
  const kept = last.rows.findIndex((row) => row.kind === 'msg' && row.item === input.messages[joint]);
  const [first, ...changed] = itemsFrom(joint, input);
  return { input, rows: [...groupedRows(changed, input.today, first), ...last.rows.slice(kept)] };
}
