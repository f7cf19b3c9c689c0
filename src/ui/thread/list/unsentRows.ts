import type { Mention } from '../../../vocabulary/chat/messages';
import {
  type PendingSend,
  type PendingStatus,
  pendingIdFor,
  pendingRowLabel,
  pendingRowStatus,
  pendingRowTs,
} from '../../../vocabulary/chat/pendingRows';
import { dmFailureRetryable, type SendFailureReason } from '../../../vocabulary/chat/sendFailures';
import type { Attachment } from '../../../vocabulary/files/media';

export interface UploadItem {
  readonly id: string;
  readonly kind: 'image' | 'video' | 'file';
  readonly uri: string;
  readonly name: string;
  readonly bytes: number;
}

/** What a row needs to know of a media send under way. */
export interface MediaSendInFlight {
  readonly stopping: boolean;
  readonly preview?: {
    readonly items: readonly UploadItem[];
    readonly caption: string;
    readonly startedAt: number;
  };
}

/** A send that the server has not confirmed, or the media send in progress. */
export interface PendingThreadRow {
  readonly id: string;
  readonly fromUserId: string;
  readonly body: string;
  readonly ts: number;
  readonly mentions?: readonly Mention[];
  readonly nonce: string;
  readonly failure?: SendFailureReason;
  readonly status: PendingStatus;
  readonly label: string;
  readonly retryable: boolean;
  readonly attachments?: readonly Attachment[];
  readonly upload?: { readonly items: readonly UploadItem[]; readonly stopping: boolean };
}

const listOf = <T>(value: unknown): readonly T[] | undefined =>
  Array.isArray(value) && value.length > 0 ? value : undefined;

function pendingThreadRow(send: PendingSend, selfId: string, lastTs: number | null): PendingThreadRow {
  const attachments = listOf<Attachment>(send.extra?.attachments);
  const mentions = listOf<Mention>(send.extra?.mentions);
  const status = pendingRowStatus(send);
  const { failed } = send;
  return {
    id: pendingIdFor(send.nonce),
    fromUserId: selfId,
    body: send.body.trim() || (attachments ? '' : send.body),
    ts: pendingRowTs(send.queuedAt, lastTs ?? undefined),
    nonce: send.nonce,
    status,
    label: pendingRowLabel(send),
    retryable:
      failed !== undefined && status === 'failed' && dmFailureRetryable(failed, attachments !== undefined),
    ...(mentions && { mentions }),
    ...(attachments && { attachments }),
    ...(failed !== undefined && { failure: failed }),
  };
}

const pendingRowsHeld = new WeakMap<PendingSend, PendingThreadRow>();

/** `lastTs` is the latest time among the thread's other rows. */
export const pendingThreadRows = (
  sends: readonly PendingSend[],
  selfId: string,
  lastTs: number | null,
): PendingThreadRow[] =>
  sends.map((send) => {
    const held = pendingRowsHeld.get(send);
    const ts = pendingRowTs(send.queuedAt, lastTs ?? undefined);
    if (held?.fromUserId === selfId && held.ts === ts) return held;
    const row = pendingThreadRow(send, selfId, lastTs);
    pendingRowsHeld.set(send, row);
    return row;
  });

export function uploadingThreadRow(
  state: MediaSendInFlight | null,
  sendKey: string,
  selfId: string,
  lastTs: number | null,
): PendingThreadRow | null {
  if (!state?.preview) return null;
  const { items, caption, startedAt } = state.preview;
  const nonce = `upload:${sendKey}`;
  return {
    id: pendingIdFor(nonce),
    fromUserId: selfId,
    body: caption.trim(),
    ts: pendingRowTs(startedAt, lastTs ?? undefined),
    nonce,
    status: 'sending',
    label: uploadLabel(null, state.stopping),
    retryable: false,
    upload: { items, stopping: state.stopping },
  };
}

export const hasUnsentAfter = (sends: readonly PendingSend[]): boolean =>
  sends.some((send) => pendingRowStatus(send) === 'sending');

/** Never 100 while the send is still running. */
export const uploadPercent = (fraction: number): number =>
  Math.min(99, Math.max(0, Math.floor(fraction * 100)));

export function uploadLabel(fraction: number | null, stopping: boolean): string {
  if (stopping) return 'Stopping…';
  return fraction === null ? 'Uploading…' : `Uploading ${uploadPercent(fraction)}%`;
}
