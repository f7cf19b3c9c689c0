// The message whose media are being uploaded, as a row of its thread.
import { pendingIdFor, pendingRowTs } from '../../../vocabulary/chat/pendingRows';
import type { PendingThreadRow } from '../list/unsentRows';
import type { Upload } from './useUpload';

/** `lastTs` is the latest time among the thread's other rows. */
export function uploadingThreadRow(
  { preview, stopping }: Upload,
  selfId: string,
  lastTs: number,
): PendingThreadRow {
  const { items, caption, replyToId, startedAt } = preview;
  const nonce = `upload:${startedAt}`;
  return {
    id: pendingIdFor(nonce),
    fromUserId: selfId,
    body: caption.trim(),
    replyToId,
    ts: pendingRowTs(startedAt, lastTs),
    nonce,
    status: 'sending',
    label: '',
    retryable: false,
    upload: { items, stopping, lastTs },
  };
}

/** Stays below 100 until the message has been sent. */
export const uploadPercent = (fraction: number): number =>
  Math.min(99, Math.max(0, Math.floor(fraction * 100)));
