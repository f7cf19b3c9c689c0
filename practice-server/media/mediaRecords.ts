import { DAY_MS } from '../../src/vocabulary/dates/calendar';
import type { AttachmentKind } from '../../src/vocabulary/files/media';
import type { RetentionTier } from '../../src/vocabulary/files/retention';
import { STORAGE_QUOTA_BYTES_DEFAULT } from '../../src/vocabulary/limits';
import type { Place } from '../chats/threadFrames';
import type { StoredMessage, Thread } from '../chats/threads';
import type { Hub } from '../hub';
import type { Account } from '../people/accounts';
import type { Session } from '../people/sessions';
import { part, type World } from '../world';
import type { Epoch } from './channelEpochs';
import type { Locked } from './keyRequests';
import type { Wanted } from './rerequests';

/** The encrypted copy of a picture, video or file that the server keeps. */
export interface Copy {
  /** The id to which encryption and keys are bound: the media id, or a new one for a copy uploaded again later. */
  readonly id: string;
  readonly content: Blob;
  readonly until: number;
  readonly key: CopyKey;
  /** The device that uploaded the copy again after the first one had expired. */
  readonly servedBy?: Session;
}

/** How a device gets the key: wrapped for it, through its channel's key, or from the server. */
export type CopyKey =
  | { readonly kind: 'wraps'; readonly lock: Locked }
  | { readonly kind: 'seal'; readonly epoch: Epoch; readonly seal: string }
  | { readonly kind: 'plain'; readonly keyEnvelope: string };

export interface UploadItem {
  readonly kind: AttachmentKind;
  readonly mime: string;
  readonly bytes: number;
  readonly cipherSize: number;
  readonly sha256: string;
}

export type Tier = RetentionTier | 'direct' | 'legacy';

export interface Media {
  readonly id: string;
  readonly item: UploadItem;
  readonly ownerId: string;
  readonly thread: Thread;
  /** The conversation as its owner names it. */
  readonly ref: string;
  /** The conversation as this person sees it; undefined if they may not read it. */
  placeFor(reader: Account, hub: Hub): Place | undefined;
  readonly tier: Tier;
  readonly createdAt: number;
  /** The channel's epoch whose key has to encrypt it. */
  readonly epoch?: Epoch;
  /** Uploaded, but not yet part of a message. */
  content?: Blob;
  copy?: Copy;
  message?: Pick<StoredMessage, 'id' | 'ts'>;
  deletedAt?: number;
  /** The sessions whose devices have a Direct-only item, which the server never stores. */
  holders?: Set<string>;
  wanted?: Wanted;
}

export const mediaIn = part((_: World) => new Map<string, Media>());

/** Limits that a test can lower. */
export const mediaLimitsIn = part((_: World) => ({ quotaBytes: STORAGE_QUOTA_BYTES_DEFAULT }));

export const lifeOf = (tier: Tier): number => (tier === '1d' ? 1 : 30) * DAY_MS;

/** The server copy, unless it has expired. */
export const liveCopy = ({ copy }: Media, world: World): Copy | undefined =>
  copy && copy.until > world.now() ? copy : undefined;

/** Deletes the media of deleted messages and returns their ids. */
export function releaseMedia(messages: readonly StoredMessage[], world: World): string[] {
  const ids = messages.flatMap(({ attachments = [] }) => attachments.map((a) => a.mediaId));
  for (const id of ids) {
    const media = mediaIn(world).get(id);
    if (!media) continue;
    media.deletedAt = world.now();
    delete media.copy;
  }
  return ids;
}
