import { log } from '../../platform/log';
import { parseUrl } from '../../platform/network/url';
import { isDiskFull } from '../../platform/storage/files';
import type { Attachment, MediaLoadOutcome } from '../../vocabulary/files/media';
import {
  isPlausibleFileSize,
  isPlausibleMediaSize,
  isValidMediaRef,
  storeExtFor,
} from '../../vocabulary/files/mediaFiles';
import { isLoopbackHost } from '../../vocabulary/server';
import { unlessAborted } from '../file/abortSignals';
import { EnvelopeError } from '../file/envelope';
import { StoreRefusal } from '../store/mediaStore';
import type {
  CipherSource,
  LiveBucket,
  LocalMediaStore,
  MediaSyncApi,
  MediaUrl,
  RelayFileIo,
  WorkOptions,
} from '../types';

export interface FetchHosts {
  readonly sync: Pick<MediaSyncApi, 'requestUrl' | 'reportBadReserve'>;
  readonly io: Pick<RelayFileIo, 'receiveFile'>;
  readonly store: Pick<LocalMediaStore, 'ready' | 'intake' | 'hasLocal'>;
}

/** Fewer attempts for a picture: its tile retries by itself, and other pictures wait for their turn meanwhile. */
const IMAGE_PATIENCE = 3;

/** Pictures come over https; plain http is only for a server on this machine. */
function isSafeForPictures(address: string): boolean {
  const url = parseUrl(address);
  return url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopbackHost(url.hostname));
}

const sourceOf = ({ url, mediaId, servedAs, keyEnvelope }: MediaUrl): CipherSource => ({
  url,
  transferId: servedAs ?? mediaId,
  keyEnvelope,
});

/** Downloads an attachment into this device's store. Never rejects. */
export async function fetchMedia(
  attachment: Attachment,
  bucket: LiveBucket,
  { sync, io, store }: FetchHosts,
  { signal, onProgress }: WorkOptions = {},
): Promise<MediaLoadOutcome> {
  const { mediaId, bytes, sha256, kind } = attachment;
  const isImage = kind === 'image';
  const intake = store.intake();
  let servedAs: string | undefined;

  const take = (answer: MediaUrl): CipherSource => {
    if (isImage && !isSafeForPictures(answer.url)) throw new StoreRefusal('the address is not safe');
    servedAs = answer.servedAs;
    return sourceOf(answer);
  };

  try {
    await unlessAborted(store.ready, signal);
    if (!isValidMediaRef(mediaId, storeExtFor(attachment))) return { outcome: 'failed' };
    if (store.hasLocal(attachment, bucket)) return { outcome: 'ready' };
    if (!(isImage ? isPlausibleMediaSize : isPlausibleFileSize)(bytes)) return { outcome: 'failed' };
    const answer = await unlessAborted(sync.requestUrl(mediaId), signal);
    if (!answer.ok) return { outcome: answer.reason, retryAfterMs: answer.retryAfterMs };
    const file = await io.receiveFile(
      take(answer),
      { bytes, sha256 },
      {
        signal,
        onProgress,
        ...(isImage && { patience: IMAGE_PATIENCE }),
        async refresh() {
          const next = await sync.requestUrl(mediaId);
          return next.ok ? take(next) : null;
        },
      },
    );
    try {
      signal?.throwIfAborted();
      await intake.finalize(attachment, file, bucket);
    } finally {
      await file.discard();
    }
    return { outcome: 'ready' };
  } catch (error) {
    if (signal?.aborted) return { outcome: 'cancelled' };
    log.warn(`[media] could not fetch ${mediaId}:`, error);
    if (error instanceof EnvelopeError && servedAs) sync.reportBadReserve(mediaId);
    if (isDiskFull(error)) return { outcome: 'disk-full' };
    // A damaged download may arrive intact next time: the tile of a picture retries by itself, a file's doesn't.
    const isFinal = error instanceof StoreRefusal || (error instanceof EnvelopeError && !isImage);
    return { outcome: isFinal ? 'failed' : 'retry' };
  }
}
