import { seenTimeLabel } from '../dates/timeLabels';
import { withKey } from '../maps';
import type { ChatMessage } from './messages';

export type DmReceipt = { readonly kind: 'seen'; readonly at: number } | { readonly kind: 'delivered' };

/** How far the other side of a direct message has read. */
export interface ReadCursor {
  /** The `ts` of the newest message read; 0 when nothing is known. */
  readonly upTo: number;
  readonly at?: number;
}

export interface ReceiptInput {
  /** The newest loaded message. */
  readonly last: Pick<ChatMessage, 'fromUserId' | 'ts' | 'deliveredAt'> | undefined;
  readonly myId: string | undefined;
  readonly readUpTo: number;
  readonly readAt?: number;
  /** The thread shows older history. */
  readonly parked: boolean;
  /** A later text of mine has not arrived: what stands under it would seem to speak of it. */
  readonly unsentAfter: boolean;
}

export function dmReceiptState(input: ReceiptInput): DmReceipt | undefined {
  const { last, readUpTo } = input;
  if (!last || last.fromUserId !== input.myId || input.parked || input.unsentAfter) return undefined;
  if (readUpTo >= last.ts) return { kind: 'seen', at: input.readAt ?? readUpTo };
  return last.deliveredAt === undefined ? undefined : { kind: 'delivered' };
}

export function dmReceiptLabel(
  input: ReceiptInput,
  now: number,
  timeLabel: (ts: number, now: number) => string = seenTimeLabel,
): string | undefined {
  const receipt = dmReceiptState(input);
  if (!receipt) return undefined;
  return receipt.kind === 'delivered' ? 'Delivered' : `Seen ${timeLabel(receipt.at, now)}`;
}

export const readCursorFromHistory = (readUpTo = 0, readAt?: number): ReadCursor =>
  readUpTo > 0 && readAt !== undefined ? { upTo: readUpTo, at: readAt } : { upTo: readUpTo };

/** A cursor only moves forward. */
export const advanceReadCursor = (
  cursors: ReadonlyMap<string, ReadCursor>,
  conversation: string,
  upTo: number,
  at?: number,
): ReadonlyMap<string, ReadCursor> =>
  upTo <= (cursors.get(conversation)?.upTo ?? 0)
    ? cursors
    : withKey(cursors, conversation, at === undefined ? { upTo } : { upTo, at });

/**
 * The message under which the small "seen" mark stands: my newest one that was read, unless the
 * receipt line under my newest message says it already or the other side has spoken since.
 */
export function dmSeenMarkerId<M extends Pick<ChatMessage, 'id' | 'fromUserId' | 'ts'>>(
  messages: readonly M[],
  myId: string | undefined,
  readUpTo: number,
  parked: boolean,
  skip: (message: M) => boolean = () => false,
  hasReceipt = true,
): string | undefined {
  if (parked) return undefined;
  let newest = true;
  for (let i = messages.length - 1; i >= 0; i--) {
    const message = messages[i]!;
    if (skip(message)) continue;
    if (message.fromUserId !== myId) return undefined;
    if (message.ts <= readUpTo) return newest && hasReceipt ? undefined : message.id;
    newest = false;
  }
  return undefined;
}
