// Types that the folders of `src/media` share. A file's contents travel as a `Blob`: a handle that reads from disk,
// however large the file is. Names of stored files are names in the media folder (`files.media`).

import type { Bytes } from '../e2e/bytes';
import type { ChannelEpochKey, MediaDeviceKey, MediaSendKeys } from '../e2e/mediaKeys/sendKeys';
import type { ConversationRef } from '../vocabulary/chat/places';
import type {
  Attachment,
  MediaDirectState,
  MediaRequestState,
  MediaUnavailableReason,
  UploadRefusal,
} from '../vocabulary/files/media';
import type { MediaStoreBucket } from '../vocabulary/files/mediaFiles';
import type { RetentionPick, RetentionTier } from '../vocabulary/files/retention';

export type Unsubscribe = () => void;

/**
 * Options of long file operations. After an abort they reject with the signal's reason; `onProgress` gets 0 to 1, once
 * for each percent.
 */
export interface WorkOptions {
  readonly signal?: AbortSignal;
  readonly onProgress?: (fraction: number) => void;
}

// ---- files ----

/** A temporary file. Whoever creates it must `discard` it or move it into the store. */
export interface ScratchFile {
  write(bytes: Bytes): Promise<void>;
  /** Ends the writing and gives the contents, which can be read until `discard` or `moveTo`. */
  finish(): Promise<Blob>;
  /** Moves the finished file to this name in the media folder, in place of an earlier one. */
  moveTo(name: string): Promise<void>;
  /** Deletes the file, unless it was moved. Never rejects. */
  discard(): Promise<void>;
}

export interface EncryptedFile {
  readonly cipher: Blob;
  readonly keyEnvelope: string;
  /** To be called once the ciphertext is no longer needed. Never rejects. */
  discard(): Promise<void>;
}

/** A ciphertext on a server, and what it takes to decrypt it. */
export interface CipherSource {
  readonly url: string;
  /** The id that the ciphertext is bound to. */
  readonly transferId: string;
  readonly keyEnvelope: string;
}

/** The size and hash that the decrypted file must have. */
export interface ExpectedFile {
  readonly bytes: number;
  /** 64 lower-case hex digits. */
  readonly sha256: string;
}

export interface ReceiveOptions extends WorkOptions {
  /** Called when the server refuses the address, to get a new one; null when there is none. */
  readonly refresh?: () => Promise<CipherSource | null>;
  /** How many attempts in a row may bring no data before the download fails. */
  readonly patience?: number;
}

/** An upload that the server has granted: its address and headers. */
export interface PutGrant {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
}

/** The file operations that every transfer is made of. None of them holds more than a few chunks in memory. */
export interface RelayFileIo {
  /** `size`: the expected size in bytes; small files stay in memory. */
  createScratch(size: number): ScratchFile;
  /** Rejects when the source can't be read to its end. */
  encryptToFile(source: Blob, transferId: string, options?: WorkOptions): Promise<EncryptedFile>;
  /**
   * Downloads a file, decrypting while it arrives and resuming after a lost connection. The file it gives is finished
   * and has passed every check. Rejects with an `EnvelopeError` when the server's copy can never become that file.
   */
  receiveFile(source: CipherSource, expected: ExpectedFile, options?: ReceiveOptions): Promise<ScratchFile>;
  /** The SHA-256 as 64 lower-case hex digits. */
  hashFile(source: Blob, options?: WorkOptions): Promise<string>;
  /**
   * Uploads a ciphertext and gives the HTTP status. Stalled and failed attempts are retried, so it rejects only when
   * the server can't be reached for a while, or at once on an abort.
   */
  putCipher(cipher: Blob, grant: PutGrant, options?: WorkOptions): Promise<number>;
}

// ---- the store on this device ----

/** What the store needs to know of an attachment to find it. */
export type MediaRef = Pick<Attachment, 'mediaId' | 'kind' | 'mime'>;
/** Where an item lies: "own" when this account sent it (`mediaOriginFor`). */
export type LiveBucket = Exclude<MediaStoreBucket, 'quarantine'>;

/**
 * Writes files into the store for as long as the account stays the same; after that every call rejects. Take it before
 * the first `await` of an operation, so that a late result never lands in the next account's store.
 */
export interface StoreIntake {
  /** Rejects an item that was unsent meanwhile, has no valid name in the store, or is a picture too large to show. */
  put(item: MediaRef, contents: Blob, bucket: LiveBucket): Promise<void>;
  /** Like `put`, for a finished scratch file, which is moved, not copied. */
  finalize(item: MediaRef, file: ScratchFile, bucket: LiveBucket): Promise<void>;
  /** Stores a file that a friend sent through the server's relay. */
  receive(transferId: string, file: ScratchFile): Promise<void>;
  /** The name that a Direct-only item is shown with; the server never learns it. */
  rememberName(mediaId: string, name: string): void;
}

/** Files that friends have sent, by transfer id. Their names stand in the transfers. */
interface ReceivedFiles {
  has(transferId: string): boolean;
  file(transferId: string): Promise<Blob | null>;
  delete(transferId: string): Promise<void>;
  stats(): StoreCount;
}

export interface StoreCount {
  readonly count: number;
  readonly bytes: number;
}

export type MediaStoreStats = Readonly<Record<LiveBucket, StoreCount>>;

/** `hasLocal` and the other lookups without a promise are right once `ready` has resolved. Only the intake rejects. */
export interface LocalMediaStore {
  readonly ready: Promise<void>;
  /** Called when a file was stored or deleted. */
  subscribe(listener: () => void): Unsubscribe;
  intake(): StoreIntake;
  /** Looks into the other bucket too. */
  hasLocal(item: MediaRef, bucket: LiveBucket): boolean;
  /** The contents, with the item's type; null when the item isn't stored here. */
  localFile(item: MediaRef, bucket: LiveBucket): Promise<Blob | null>;
  /** The stored file, or the copy kept in quarantine after the item was unsent. */
  evidenceFile(item: MediaRef, bucket: LiveBucket): Promise<Blob | null>;
  readonly receivedFiles: ReceivedFiles;
  /** Whether this device holds Direct-only items that it sent: for some it may have the only copy. */
  holdsOnlyCopies(): Promise<boolean>;
  directNameOf(mediaId: string): string | null;
  forgetDirectNames(mediaIds: readonly string[]): void;
  deleteOwnCopy(item: MediaRef): Promise<void>;
  deleteLocal(item: MediaRef): Promise<void>;
  dropUnsent(mediaIds: readonly string[], keepQuarantine: boolean): Promise<void>;
  onUnsent(listener: (mediaIds: readonly string[]) => void): Unsubscribe;
  /**
   * Deletes what was kept for a while only: unsent items, and halves of direct transfers. Stores pictures for which the
   * disk had no room.
   */
  tidy(): Promise<void>;
  stats(): MediaStoreStats;
  /** Gives how much was deleted. */
  clear(bucket: LiveBucket): Promise<StoreCount>;
  /** The name in the media folder for the part received of a direct transfer; null for an invalid id. */
  directPartialName(mediaId: string): string | null;
  onDirectPartialsCleared(listener: () => void): Unsubscribe;
}

// ---- keys ----

/** `keyId` is always the server's name for this device's key. */
export interface DeviceKeyHost {
  /** The public key of the session's key pair, which is created when missing; null when the secure store failed. */
  ensure(sessionId: string): Promise<string | null>;
  /** The key envelope of a media item; null when this device has no key. Rejects with a `WrapError` for a bad wrap. */
  unwrap(mediaId: string, keyId: string, wrap: string): Promise<string | null>;
  /** The same media key, wrapped for another device of the account. */
  rewrap(mediaId: string, keyId: string, wrap: string, otherKeyId: string, otherPub: string): Promise<string>;
  /** A channel's media key, on the same terms as `unwrap`. */
  unwrapEpoch(channelId: string, epoch: number, keyId: string, wrap: string): Promise<Bytes | null>;
}

export interface ChannelEpochRef {
  readonly channelId: string;
  readonly epoch: number;
  /** The check value of the epoch's key; absent while it has none. */
  readonly kcv?: string;
  /** The key, wrapped for this device. */
  readonly wrap?: string;
  /** The devices that a new key must be wrapped for. */
  readonly devices?: readonly MediaDeviceKey[];
}

// ---- the media synchroniser ----

export interface UploadRequestItem {
  /** Absent for images. */
  readonly kind?: 'file' | 'video';
  readonly mime: string;
  readonly bytes: number;
  readonly cipherSize: number;
  readonly sha256: string;
}

export interface MediaGrant extends PutGrant {
  readonly mediaId: string;
}

export type UploadOutcome =
  | {
      readonly ok: true;
      readonly grants: readonly MediaGrant[];
      readonly devices?: readonly MediaDeviceKey[];
      readonly legacy?: boolean;
      readonly tier?: string;
      readonly epoch?: ChannelEpochRef;
    }
  | { readonly ok: false; readonly reason: 'offline' | 'no-reply' }
  | { readonly ok: false; readonly reason: 'refused'; readonly refusal: UploadRefusal };

export interface MediaUrl {
  readonly mediaId: string;
  readonly url: string;
  readonly expiresAt: number;
  readonly keyEnvelope: string;
  /** The id that the ciphertext is bound to, when another device uploaded the item again. */
  readonly servedAs?: string;
}

export type MediaUrlAnswer =
  | ({ readonly ok: true } & MediaUrl)
  | { readonly ok: false; readonly reason: MediaUnavailableReason; readonly retryAfterMs?: number };

export interface MediaUsageItem {
  readonly mediaId: string;
  readonly bytes: number;
  readonly conversationRef: string;
  readonly createdAt: number;
  readonly serverUntil?: number;
  readonly retention?: RetentionTier;
}

export interface MediaUsage {
  readonly usedBytes: number;
  readonly quotaBytes: number;
  readonly items: readonly MediaUsageItem[];
  /** The item whose copy on the server was just removed. */
  readonly removed?: string;
}

export interface MediaHistoryPage {
  readonly items: readonly {
    readonly messageId: string;
    readonly fromUserId: string;
    readonly ts: number;
    readonly attachments: readonly Attachment[];
  }[];
  readonly hasMore: boolean;
  readonly before?: number;
}

export interface MediaSyncApi {
  requestUpload(
    conversationRef: ConversationRef,
    items: readonly UploadRequestItem[],
    retention?: RetentionPick,
  ): Promise<UploadOutcome>;
  /** The key to encrypt new media of a channel with. Never rejects; null when it can't be had now. */
  prepareChannelEpoch(epoch: ChannelEpochRef): Promise<ChannelEpochKey | null>;
  requestUrl(mediaId: string): Promise<MediaUrlAnswer>;
  requestMediaHistory(
    conversationRef: ConversationRef,
    before?: number,
    beforeId?: string,
  ): Promise<MediaHistoryPage | null>;
  /** Called with the id of a message that was deleted with its media. */
  onDeleted(listener: (messageId: string) => void): Unsubscribe;
  /** `mediaIds` is null when the keys may be those of any item. */
  onKeysArrived(listener: (mediaIds: readonly string[] | null) => void): Unsubscribe;
  requestUsage(): Promise<MediaUsage | null>;
  removeServerCopy(mediaId: string): Promise<MediaUsage | null>;
  onUsage(listener: (usage: MediaUsage) => void): Unsubscribe;
  requestMedia(
    conversationRef: ConversationRef,
    messageId: string,
    mediaId: string,
  ): Promise<MediaRequestState>;
  onRequestState(listener: (mediaId: string, state: MediaRequestState) => void): Unsubscribe;
  onReconnect(listener: () => void): Unsubscribe;
  reportBadReserve(mediaId: string): void;
}

/** What must be known of a stored copy to check it and upload it again. */
export interface HeldItem extends MediaRef {
  readonly sha256: string;
  readonly bytes: number;
  readonly origin: LiveBucket;
}

/** Uploads media again that the server has lost. "defer" means: ask again later. */
export interface MediaHolder {
  has(item: HeldItem): Promise<boolean | 'defer'>;
  encryptAndPut(
    reserveId: string,
    item: HeldItem,
    grant: PutGrant,
  ): Promise<{ readonly keyEnvelope: string } | null | 'defer'>;
  /** Called when deferred uploads may go on. */
  onServable?(listener: () => void): Unsubscribe;
}

/** Reads and uploads the media of a reported conversation. */
export interface EvidenceHost {
  readVerified(item: HeldItem): Promise<Blob | null | 'defer'>;
  /** The key envelope; null when it couldn't be uploaded. */
  encryptAndPut(contents: Blob, aadId: string, grant: PutGrant): Promise<string | null>;
}

// ---- sending ----

interface Prepared {
  readonly id: string;
  readonly name: string;
  readonly mime: string;
  /** Exactly the bytes that are sent. */
  readonly file: Blob;
  readonly bytes: number;
  readonly sha256: string;
}

export interface PreparedImage extends Prepared {
  readonly kind?: undefined;
  readonly w: number;
  readonly h: number;
  /** A thumbnail hash, or "". */
  readonly blurhash: string;
}

export interface PreparedFile extends Prepared {
  readonly kind: 'file';
  /** Present when the file is sent as a video. */
  readonly video?: {
    readonly w?: number;
    readonly h?: number;
    readonly durationMs?: number;
    readonly blurhash?: string;
  };
}

export type PreparedMedia = PreparedImage | PreparedFile;

export interface PreparedPicks {
  readonly prepared: readonly PreparedMedia[];
  /** How many picks can't be sent, besides those in `tooBig`. */
  readonly dropped: number;
  /** How many picks were beyond the limit of a message. */
  readonly over?: number;
  readonly tooBig: readonly { readonly name: string }[];
}

export type UploadResult =
  | {
      readonly ok: true;
      readonly media: { readonly attachments: readonly Attachment[]; readonly keys: MediaSendKeys };
      readonly tier?: string;
    }
  | {
      readonly ok: false;
      /** "no-room": this device has no space left for the ciphertext, which is written to disk before the upload. */
      readonly reason: 'offline' | 'refused' | 'upload-failed' | 'no-room';
      readonly refusal?: UploadRefusal;
    };

// ---- from phone to phone ----

/** What is shown of one Direct-only item on this device. Fractions go from 0 to 1, estimates are in seconds. */
export interface DirectView {
  readonly state?: MediaDirectState;
  readonly progress: number | null;
  readonly eta?: number | null;
  readonly failed?: boolean;
  readonly failReason?: 'left' | 'failed' | 'gone' | null;
  /** The device that left or failed is one of this account's own. */
  readonly failOwn?: boolean;
  readonly retryAt?: number | null;
  readonly pausedAt?: number | null;
  readonly sendPausedAt?: number | null;
  readonly serving?: number | null;
  readonly servingEta?: number | null;
  readonly delivery?: readonly { readonly userId: string; readonly delivered: boolean }[];
}

/** A Direct-only item that a device is ready to send. */
export interface DirectOffer extends MediaRef {
  readonly bytes: number;
  readonly sha256: string;
  readonly senderId: string;
}

export interface DirectSyncApi {
  watchDirect(mediaId: string, conversationRef: ConversationRef): Unsubscribe;
  wantDirect(mediaId: string, conversationRef: ConversationRef): void;
  directView(mediaId: string): DirectView;
  onDirect(listener: (mediaId: string) => void): Unsubscribe;
  /** Decides which offers are accepted without a tap; null for none. */
  setDirectAutoAccept(rule: ((offer: DirectOffer) => boolean) | null): void;
}
