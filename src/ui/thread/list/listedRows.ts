// Which rows a thread lists, in which order and under which keys.
import { pendingLabelWhileWaiting } from '../../../vocabulary/chat/pendingRows';
import { inLoadedWindow, latchedExemptions } from '../../../vocabulary/chat/seenBy';
import { isTerminalPhase, type TransferView } from '../../../vocabulary/files/transfers';
import type { ThreadScreenProps, ThreadSecretProps } from '../threadTypes';
import { type ThreadItem, type ThreadRow, withDayDividers, withSenderRuns } from './timeline';
import {
  type MediaSendInFlight,
  type PendingThreadRow,
  pendingThreadRows,
  uploadingThreadRow,
} from './unsentRows';

export interface ThreadListInput
  extends Pick<
    ThreadScreenProps,
    | 'messages'
    | 'selfUserId'
    | 'hasMore'
    | 'hasMoreNewer'
    | 'fileTransfers'
    | 'callEvents'
    | 'privateReplies'
    | 'pendingSends'
  > {
  /** The transfers that stay listed wherever they lie. */
  readonly latched: ReadonlySet<string>;
  readonly overrides?: ThreadSecretProps['pendingOverrides'];
  /** The app has been without the server for a while. */
  readonly waiting: boolean;
  readonly upload: MediaSendInFlight | null;
  readonly sendKey: string;
  /** The local midnight that began today. */
  readonly today: number;
}

const NONE: readonly never[] = [];

/** A transfer that was once seen at work stays listed: it would vanish at its end otherwise. */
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

function worded(row: PendingThreadRow, { overrides, waiting }: ThreadListInput): PendingThreadRow {
  const override = row.status === 'failed' ? overrides?.get(row.nonce) : undefined;
  if (override) return { ...row, ...override };
  const label = pendingLabelWhileWaiting(row, waiting);
  return label === row.label ? row : { ...row, label };
}

/** What a thread listed last, so that the next list only works out what follows the first change. */
export interface ThreadList {
  readonly input: ThreadListInput;
  /** Newest first. */
  readonly rows: readonly ThreadRow[];
}

/** How many messages at the start are listed just as before. */
function unchangedMessages(input: ThreadListInput, last: ThreadList | null): number {
  const before = last?.input;
  const sameRest =
    before &&
    before.selfUserId === input.selfUserId &&
    before.today === input.today &&
    before.hasMore === input.hasMore &&
    before.hasMoreNewer === input.hasMoreNewer &&
    before.latched === input.latched &&
    before.fileTransfers === input.fileTransfers &&
    before.callEvents === input.callEvents &&
    before.privateReplies === input.privateReplies;
  if (!sameRest) return 0;
  const { messages } = input;
  let count = 0;
  while (count < messages.length && messages[count] === before.messages[count]) count++;
  return count;
}

/** What is listed from that message on, oldest first. */
function itemsFrom(start: number, input: ThreadListInput): ThreadItem[] {
  const { messages, selfUserId, hasMore, hasMoreNewer } = input;
  const startTs = start > 0 ? messages[start]!.ts : Number.NEGATIVE_INFINITY;
  const newest = hasMoreNewer ? messages.at(-1)?.ts : undefined;
  const loaded = <R extends { readonly ts: number }>(rows: readonly R[] = NONE, keep?: (row: R) => boolean) =>
    inLoadedWindow(rows, messages[0]?.ts, hasMore, keep, newest).filter(({ ts }) => ts >= startTs);

  const items: ThreadItem[] = [];
  for (let i = start; i < messages.length; i++) items.push({ kind: 'msg', item: messages[i]! });
  const transfers = loaded(input.fileTransfers, ({ transferId }) => input.latched.has(transferId));
  for (const item of transfers) if (!item.superseded) items.push({ kind: 'file', item });
  for (const item of loaded(input.callEvents)) items.push({ kind: 'call', item });
  for (const item of loaded(input.privateReplies)) items.push({ kind: 'private', item });

  let lastTs: number | null = null;
  for (const { item } of items) if (lastTs === null || item.ts > lastTs) lastTs = item.ts;
  for (const row of pendingThreadRows(input.pendingSends ?? NONE, selfUserId, lastTs)) {
    items.push({ kind: 'pending', item: worded(row, input) });
  }
  const upload = uploadingThreadRow(input.upload, input.sendKey, selfUserId, lastTs);
  if (upload) items.push({ kind: 'pending', item: upload });
  return items.sort((a, b) => a.item.ts - b.item.ts);
}

export function threadList(input: ThreadListInput, last: ThreadList | null = null): ThreadList {
  const rowsOf = (items: readonly ThreadItem[], known?: ThreadRow) =>
    withDayDividers(withSenderRuns(items, input.today, known), input.today);
  // The last unchanged message only says how the next one follows it.
  const joint = unchangedMessages(input, last) - 1;
  if (!last || joint <= 0) return { input, rows: rowsOf(itemsFrom(0, input)) };
  const isJoint = (row: ThreadRow) => row.kind === 'msg' && row.item === input.messages[joint];
  const kept = last.rows.slice(last.rows.findIndex(isJoint));
  const changed = rowsOf(itemsFrom(joint, input), kept[0]);
  const rows = [...changed.slice(0, changed.findIndex(isJoint)), ...kept];
  return { input, rows };
}

export function threadRowKey(row: ThreadRow): string {
  switch (row.kind) {
    case 'day':
      return `d:${row.key}`;
    case 'file':
      return `f:${row.item.transferId}`;
    case 'call':
      return `c:${row.item.id}`;
    case 'private':
      return `p:${row.item.id}`;
    default:
      return row.item.id;
  }
}
