// The message whose pictures are still going up, as a row of its thread.
import { pendingIdFor, pendingRowTs } from '../../../vocabulary/chat/pendingRows';
import type { PendingThreadRow } from '../list/unsentRows';

interface UploadItem {
  readonly id: string;
  readonly kind: 'image' | 'video' | 'file';
  readonly uri: string;
  readonly name: string;
  readonly bytes: number;
}

/** What a row needs to know of a media send under way. */
interface MediaSendInFlight {
  readonly stopping: boolean;
  readonly preview?: {
    readonly items: readonly UploadItem[];
    readonly caption: string;
    readonly startedAt: number;
  };
}

interface UploadingThreadRow extends PendingThreadRow {
  readonly upload: { readonly items: readonly UploadItem[]; readonly stopping: boolean };
}

export function uploadingThreadRow(
  state: MediaSendInFlight | null,
  sendKey: string,
  selfId: string,
  lastTs: number | null,
): UploadingThreadRow | null {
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

/** Never 100 while the send is still running. */
export const uploadPercent = (fraction: number): number =>
  Math.min(99, Math.max(0, Math.floor(fraction * 100)));

export function uploadLabel(fraction: number | null, stopping: boolean): string {
  if (stopping) return 'Stopping…';
  return fraction === null ? 'Uploading…' : `Uploading ${uploadPercent(fraction)}%`;
}
