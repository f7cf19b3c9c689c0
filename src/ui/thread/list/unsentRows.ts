import type { SendPreviewItem } from '../../../media/send/runningSends';
import type { Mention, ReplyRecord } from '../../../vocabulary/chat/messages';
import {
  type PendingRowStatus,
  type PendingSend,
  pendingIdFor,
  pendingRowLabel,
  pendingRowStatus,
  pendingRowTs,
} from '../../../vocabulary/chat/pendingRows';
import { dmFailureRetryable, type SendFailureReason } from '../../../vocabulary/chat/sendFailures';
import type { Attachment } from '../../../vocabulary/files/media';

/** A message that the server has not confirmed. */
export interface PendingThreadRow {
  readonly id: string;
  readonly fromUserId: string;
  readonly body: string;
  readonly ts: number;
  readonly mentions?: readonly Mention[];
  readonly replyToId?: string;
  /** The quote that the server will send with the message. */
  readonly replyTo?: ReplyRecord;
  readonly nonce: string;
  readonly failure?: SendFailureReason;
  readonly status: PendingRowStatus;
  readonly label: string;
  readonly retryable: boolean;
  /** The message can return to the composer with its media: the server has certainly not stored it. */
  readonly canTakeBack?: boolean;
  readonly attachments?: readonly Attachment[];
  /** Set while the media are being uploaded. The server doesn't know of the message yet. */
  readonly upload?: {
    readonly items: readonly SendPreviewItem[];
    readonly stopping: boolean;
    /** The latest time among the thread's other rows. */
    readonly lastTs: number;
  };
}

const listOf = <T>(value: unknown): readonly T[] | undefined =>
  Array.isArray(value) && value.length > 0 ? value : undefined;

function pendingThreadRow(send: PendingSend, selfId: string, lastTs: number): PendingThreadRow {
  const attachments = listOf<Attachment>(send.extra?.attachments);
  const mentions = listOf<Mention>(send.extra?.mentions);
  const status = pendingRowStatus(send);
  const { failed } = send;
  const replyToId = send.extra?.replyToId;
  const canTakeBack =
    status === 'failed' && failed !== 'timeout' && attachments !== undefined && !send.extra?.forwardOf;
  return {
    id: pendingIdFor(send.nonce),
    fromUserId: selfId,
    body: send.body.trim() || (attachments ? '' : send.body),
    ts: pendingRowTs(send.queuedAt, lastTs),
    nonce: send.nonce,
    status,
    label: pendingRowLabel(send),
    retryable:
      failed !== undefined && status === 'failed' && dmFailureRetryable(failed, attachments !== undefined),
    ...(canTakeBack && { canTakeBack }),
    ...(mentions && { mentions }),
    ...(typeof replyToId === 'string' && { replyToId }),
    ...(attachments && { attachments }),
    ...(failed !== undefined && { failure: failed }),
  };
}

const pendingRowsHeld = new WeakMap<PendingSend, PendingThreadRow>();

/** `lastTs` is the latest time among the thread's other rows. */
export const pendingThreadRows = (
  sends: readonly PendingSend[],
  selfId: string,
  lastTs: number,
): PendingThreadRow[] =>
  sends.map((send) => {
    const held = pendingRowsHeld.get(send);
    const ts = pendingRowTs(send.queuedAt, lastTs);
    if (held?.fromUserId === selfId && held.ts === ts) return held;
    const row = pendingThreadRow(send, selfId, lastTs);
    pendingRowsHeld.set(send, row);
    return row;
  });

export const hasUnsentAfter = (sends: readonly PendingSend[]): boolean =>
  sends.some((send) => pendingRowStatus(send) !== 'sent');

/** Failed messages stay until the person retries or discards them. */
export const isFailed = (send: PendingSend): boolean => pendingRowStatus(send) === 'failed';

export const hasFailed = (sends: readonly PendingSend[]): boolean => sends.some(isFailed);
