import type { MediaKeyEntry } from '../../e2e/mediaKeys/sendKeys';
import { log } from '../../platform/log';
import { nameHeldPicture } from '../../platform/mediaFiles/pictureCache';
import { nextTask } from '../../platform/nextTask';
import { isDiskFull } from '../../platform/storage/files';
import type { ConversationRef } from '../../vocabulary/chat/places';
import type { Attachment } from '../../vocabulary/files/media';
import {
  isPlausibleFileSize,
  isPlausibleMediaSize,
  isVideoMime,
  type VideoLook,
  videoLook,
} from '../../vocabulary/files/mediaFiles';
import { isDirectAttachment, type RetentionPick } from '../../vocabulary/files/retention';
import { unlessAborted } from '../file/abortSignals';
import { ciphertextTotalSize, DEFAULT_CHUNK_SIZE } from '../file/envelope';
import { isExpired, isSuccess } from '../file/put';
import type { TransferHolds } from '../service/transferHolds';
import type {
  LocalMediaStore,
  MediaGrant,
  MediaSyncApi,
  PreparedMedia,
  RelayFileIo,
  UploadOutcome,
  UploadRequestItem,
  UploadResult,
  WorkOptions,
} from '../types';

interface UploadHosts {
  readonly sync: Pick<MediaSyncApi, 'requestUpload' | 'prepareChannelEpoch'>;
  readonly io: Pick<RelayFileIo, 'encryptToFile' | 'putCipher'>;
  readonly store: Pick<LocalMediaStore, 'intake' | 'deleteOwnCopy' | 'forgetDirectNames'>;
  readonly holds: TransferHolds;
}

export interface UploadJob extends WorkOptions {
  readonly ref: ConversationRef;
  readonly items: readonly PreparedMedia[];
  /** The server's default when left out. */
  readonly retention?: RetentionPick;
}

/** The progress of an item once it is encrypted, and once it is uploaded. */
const ENCRYPTED = 0.3;
const SENT = 0.95;

const REFUSED = { ok: false, reason: 'refused' } as const;

/** Of those that a connected server leaves unanswered. For a connection, uploads wait as long as texts do. */
const MOST_UNANSWERED = 9;

type Granted = Extract<UploadOutcome, { ok: true }>;

const kindOf = (item: PreparedMedia) => {
  if (!item.kind) return 'image';
  return item.video && isVideoMime(item.mime) ? 'video' : 'file';
};

const hasPlausibleSize = ({ kind, bytes }: PreparedMedia) =>
  kind ? isPlausibleFileSize(bytes) : isPlausibleMediaSize(bytes);

const cipherSizeOf = ({ bytes }: PreparedMedia) => ciphertextTotalSize(bytes, DEFAULT_CHUNK_SIZE);

function requestItem(item: PreparedMedia): UploadRequestItem {
  const { mime, bytes, sha256 } = item;
  const kind = kindOf(item);
  return { ...(kind !== 'image' && { kind }), mime, bytes, cipherSize: cipherSizeOf(item), sha256 };
}

function lookOf(item: PreparedMedia): VideoLook {
  if (!item.kind) return { w: item.w, h: item.h, ...(item.blurhash && { blurhash: item.blurhash }) };
  return kindOf(item) === 'video' ? videoLook(item.video ?? {}) : {};
}

function attachmentOf(item: PreparedMedia, mediaId: string, isDirect: boolean): Attachment {
  const { name, mime, bytes, sha256 } = item;
  const attachment = { mediaId, kind: kindOf(item), mime, name, bytes, sha256, ...lookOf(item) };
  if (!isDirect) return attachment;
  // The server must learn neither the item's name nor its look.
  const { blurhash: _, ...unseen } = attachment;
  return { ...unseen, name: '', retention: 'direct' };
}

/** Whether the grant fits this request. Grants carry no request id, so it may belong to another one. */
function isMeantFor({ ref, items, retention }: UploadJob, grant: Granted): boolean {
  const { grants, tier, epoch } = grant;
  return (
    grants.length === items.length &&
    (tier === 'direct') === (retention === 'direct') &&
    !(tier === '30d' && retention === '1d') &&
    (!epoch || ref === `chan:${epoch.channelId}`)
  );
}

/** Uploads the items of messages. */
export interface Uploads {
  /**
   * Encrypts and uploads the items, or puts Direct-only ones into this device's own store. The message needs what it
   * gives. Never rejects; after a failure nothing is left behind here, and the items can be sent again.
   */
  upload(job: UploadJob): Promise<UploadResult>;
  /** Deletes the local copies of an upload when its message isn't sent after all. */
  discard(attachments: readonly Attachment[]): void;
}

export function createUploads({ sync, io, store, holds }: UploadHosts): Uploads {
  const discard = (attachments: readonly Attachment[]) => {
    for (const attachment of attachments) void store.deleteOwnCopy(attachment);
    store.forgetDirectNames(attachments.filter(isDirectAttachment).map(({ mediaId }) => mediaId));
  };

  const put = async (item: PreparedMedia, grant: MediaGrant, { signal, onProgress }: WorkOptions) => {
    const encrypted = await io.encryptToFile(item.file, grant.mediaId, {
      signal,
      onProgress: (fraction) => onProgress?.(ENCRYPTED * fraction),
    });
    try {
      if (encrypted.cipher.size !== cipherSizeOf(item)) throw new Error('The file has changed');
      const status = await io.putCipher(encrypted.cipher, grant, {
        signal,
        onProgress: (fraction) => onProgress?.(ENCRYPTED + (SENT - ENCRYPTED) * fraction),
      });
      return { status, keyEnvelope: encrypted.keyEnvelope };
    } finally {
      await encrypted.discard();
    }
  };

  const request = async ({ ref, items, retention, signal }: UploadJob): Promise<UploadOutcome> => {
    for (let unanswered = 0; ; ) {
      const outcome = await unlessAborted(sync.requestUpload(ref, items.map(requestItem), retention), signal);
      if (outcome.ok || outcome.reason === 'refused') return outcome;
      if (outcome.reason === 'no-reply' && ++unanswered === MOST_UNANSWERED) return outcome;
    }
  };

  /**
   * Requests a new address for one item: on a slow connection, the uploads before it may have taken longer than its
   * address was valid. Null when its keys would have to be sent in another way than theirs.
   */
  const renew = async (job: UploadJob, { tier, legacy, epoch }: Granted): Promise<Granted | null> => {
    const again = await request(job);
    const isAlike =
      again.ok &&
      isMeantFor(job, again) &&
      again.tier === tier &&
      again.legacy === legacy &&
      again.epoch?.epoch === epoch?.epoch;
    return isAlike ? again : null;
  };

  /** Uploads the job's only item, with a new address if the first has expired; gives the media id that was used. */
  const bring = async (job: UploadJob, granted: Granted, first: MediaGrant) => {
    const item = job.items[0]!;
    const sent = await put(item, first, job);
    const again = isExpired(sent.status) ? await renew(job, granted) : null;
    const grant = again?.grants[0] ?? first;
    const { status, keyEnvelope } = again ? await put(item, grant, job) : sent;
    if (!isSuccess(status)) throw new Error(`The server answered ${status}`);
    return { mediaId: grant.mediaId, keyEnvelope, newDevices: again?.devices };
  };

  const upload = async (job: UploadJob): Promise<UploadResult> => {
    const { items, signal, onProgress } = job;
    if (items.length === 0) return { ok: true, media: { attachments: [], keys: {} } };
    if (!items.every(hasPlausibleSize)) return REFUSED;
    const intake = store.intake();
    const attachments: Attachment[] = [];
    const total = items.reduce((sum, { bytes }) => sum + bytes, 0);
    let done = 0;
    let reason: 'upload-failed' | 'no-room' = 'upload-failed';
    let release: (() => void) | undefined;
    try {
      const granted = await request(job);
      if (!granted.ok) return granted.reason === 'refused' ? granted : { ok: false, reason: 'offline' };
      if (!isMeantFor(job, granted)) return REFUSED;
      const { tier, epoch } = granted;
      const epochKey = epoch && (await unlessAborted(sync.prepareChannelEpoch(epoch), signal));
      if (epoch && !epochKey) return { ...REFUSED, refusal: { reason: 'channel-key' } };

      // Keeps the screen on from here: until now, the message may have waited for the connection for hours.
      release = holds.hold('send');
      // Loaded before the upload, which would be useless without this code.
      const { sendKeysFor } = await import('../../e2e/mediaKeys/sendKeys');
      const isDirect = tier === 'direct';
      const mediaKeys: MediaKeyEntry[] = [];
      let { devices } = granted;
      for (const [index, item] of items.entries()) {
        signal?.throwIfAborted();
        const grant = granted.grants[index]!;
        let { mediaId } = grant;
        const report = (fraction: number) => onProgress?.((done + item.bytes * fraction) / total);
        if (!isDirect) {
          const brought = await bring({ ...job, items: [item], onProgress: report }, granted, grant);
          mediaId = brought.mediaId;
          devices = brought.newDevices ?? devices;
          mediaKeys.push({ mediaId, keyEnvelope: brought.keyEnvelope });
        }
        attachments.push(attachmentOf(item, mediaId, isDirect));
        report(1);
        done += item.bytes;
      }
      const keys = await sendKeysFor({ ...granted, devices }, mediaKeys, epochKey, nextTask);
      if (!keys) throw new Error('The keys could not be wrapped');
      // Copies are kept last: if the app ended during the upload, nothing would delete them.
      for (const [index, item] of items.entries()) {
        signal?.throwIfAborted();
        const attachment = attachments[index]!;
        const { mediaId } = attachment;
        nameHeldPicture(item.file, mediaId);
        const kept = intake.put(attachment, item.file, 'own');
        // A Direct-only item is on no server: this copy is the only one.
        if (isDirect) await kept.then(() => intake.rememberName(mediaId, item.name));
        else await kept.catch((error) => log.warn('[media] could not keep a copy of what was sent', error));
      }
      signal?.throwIfAborted();
      return { ok: true, media: { attachments, keys }, tier };
    } catch (error) {
      if (!signal?.aborted) log.warn('[media] upload failed:', error);
      if (isDiskFull(error)) reason = 'no-room';
    } finally {
      release?.();
    }
    discard(attachments);
    return { ok: false, reason };
  };

  return { upload, discard };
}
