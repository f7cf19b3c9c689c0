import { seenTimeLabel } from '../dates/timeLabels';
import type { ChatMessage } from './messages';

export type DmReceipt = { readonly kind: 'seen'; readonly at: number } | { readonly kind: 'delivered' };

interface ReceiptInput {
  /** The newest loaded message. */
  readonly last: Pick<ChatMessage, 'fromUserId' | 'ts' | 'deliveredAt'> | undefined;
  readonly myId: string | undefined;
  readonly readUpTo: number;
  readonly readAt?: number;
  /** True while the thread shows older history. */
  readonly parked: boolean;
  /** A later message of mine is still unsent: a receipt below it would seem to be about that message. */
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
