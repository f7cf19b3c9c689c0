import { knownOf } from '../closedLists';
import type { RetentionPick } from './retention';

export { MAX_MEDIA_ATTACHMENTS_PER_MSG } from '../limits';

export type AttachmentKind = 'image' | 'file' | 'video' | 'voice' | 'videonote';

export interface Attachment {
  readonly mediaId: string;
  /** One of `AttachmentKind`, or a kind that a newer app sent. */
  readonly kind: AttachmentKind | (string & {});
  readonly mime: string;
  readonly name: string;
  readonly bytes: number;
  readonly sha256: string;
  readonly w?: number;
  readonly h?: number;
  readonly durationMs?: number;
  /** A thumbnail hash of the picture, whatever the field's name says. */
  readonly blurhash?: string;
  /** Absent on attachments sent before retention tiers existed. */
  readonly retention?: RetentionPick;
}

const DRAWN_ATTACHMENT_KINDS: readonly AttachmentKind[] = ['image', 'file', 'video'];
export const MOBILE_DRAWN_KINDS: readonly AttachmentKind[] = DRAWN_ATTACHMENT_KINDS;
const NOTE_ATTACHMENT_KINDS: readonly AttachmentKind[] = ['voice', 'videonote'];
export const DESKTOP_DRAWN_KINDS: readonly AttachmentKind[] = [
  ...DRAWN_ATTACHMENT_KINDS,
  ...NOTE_ATTACHMENT_KINDS,
];

/** The media kind by which a client announces that it takes Direct-only media. */
export const MEDIA_DIRECT_CLAIM = 'direct';
export const DEFAULT_AUTO_DOWNLOAD_FROM_FRIENDS = true;
export const MEDIA_RESERVE_MAX_CONCURRENT = 2;
const MEDIA_AUTO_RETRY_DELAYS_MS: readonly number[] = [2000, 5000, 15000];
const MEDIA_RETRY_AFTER_CAP_MS = 60000;
const MEDIA_KEY_RECHECK_DELAYS_MS: readonly number[] = [20000, 60000, 180000, 600000];

const MEDIA_UNAVAILABLE_REASONS = [
  'deleted',
  'expired',
  'not-allowed',
  'retry',
  'need-key',
  'key-unavailable',
  'requested',
] as const;
export type MediaUnavailableReason = (typeof MEDIA_UNAVAILABLE_REASONS)[number];
const MEDIA_UNKNOWN_REASON_FALLBACK: MediaUnavailableReason = 'retry';

const MEDIA_REQUEST_STATES = [
  'waiting',
  'available',
  'deleted',
  'not-allowed',
  'unservable',
  'retry',
] as const;
export type MediaRequestState = (typeof MEDIA_REQUEST_STATES)[number];

const MEDIA_RESERVE_REFUSED_REASONS = [
  'gone',
  'taken',
  'busy',
  'budget',
  'ceiling',
  'denied',
  'storage-off',
  'no-keys',
] as const;
export type MediaReserveRefusedReason = (typeof MEDIA_RESERVE_REFUSED_REASONS)[number];

const MEDIA_DIRECT_STATES = [
  'waiting',
  'sending',
  'delivered',
  'tap',
  'phone-too-large',
  'unservable',
  'deleted',
  'not-allowed',
  'retry',
] as const;
export type MediaDirectState = (typeof MEDIA_DIRECT_STATES)[number];

export const MEDIA_DIRECT_OUTCOMES = ['delivered', 'failed', 'gone', 'declined'] as const;

const MEDIA_UPLOAD_REFUSED_REASONS = [
  'quota',
  'ceiling',
  'rate',
  'storage-off',
  'too-large',
  'denied',
  'channel-key',
  'kind-off',
  'direct-off',
] as const;
export type MediaUploadRefusedReason = (typeof MEDIA_UPLOAD_REFUSED_REASONS)[number];
const MEDIA_UPLOAD_REFUSED_FALLBACK: MediaUploadRefusedReason = 'denied';

export const knownMediaReason = (value: unknown): MediaUnavailableReason =>
  knownOf(MEDIA_UNAVAILABLE_REASONS, value, MEDIA_UNKNOWN_REASON_FALLBACK);
export const knownMediaRequestState = (value: unknown): MediaRequestState =>
  knownOf(MEDIA_REQUEST_STATES, value, 'retry' as const);
export const knownMediaDirectState = (value: unknown): MediaDirectState =>
  knownOf(MEDIA_DIRECT_STATES, value, 'retry' as const);
export const knownUploadRefusedReason = (value: unknown): MediaUploadRefusedReason =>
  knownOf(MEDIA_UPLOAD_REFUSED_REASONS, value, MEDIA_UPLOAD_REFUSED_FALLBACK);

export interface UploadRefusal {
  readonly reason: MediaUploadRefusedReason;
  readonly usedBytes?: number;
  readonly quotaBytes?: number;
}

export type MediaOutcome = 'ready' | 'retry' | 'failed' | 'disk-full' | 'cancelled' | MediaUnavailableReason;

/** The result of fetching one media object into the device's store. */
export interface MediaLoadOutcome {
  readonly outcome: MediaOutcome;
  readonly retryAfterMs?: number;
}

export const isKnownAttachmentKind = (
  att: Pick<Attachment, 'kind'>,
  kinds: readonly string[] = DRAWN_ATTACHMENT_KINDS,
): boolean => kinds.includes(att.kind);

const ofKind =
  (kind: AttachmentKind) =>
  <T extends Pick<Attachment, 'kind'>>(list: readonly T[]): T[] =>
    list.filter((att) => att.kind === kind);
export const imageAttachments = ofKind('image');
export const videoAttachments = ofKind('video');
export const voiceAttachments = ofKind('voice');
export const videoNoteAttachments = ofKind('videonote');

type ForwardMediaStep = 'carry' | 'wait' | 'drop';

export function forwardMediaStep(outcome: MediaOutcome): ForwardMediaStep | undefined {
  switch (outcome) {
    case 'ready':
      return 'carry';
    case 'retry':
    case 'need-key':
      return 'wait';
    case 'deleted':
    case 'expired':
    case 'not-allowed':
    case 'key-unavailable':
    case 'requested':
    case 'failed':
      return 'drop';
    default:
      return undefined;
  }
}

export function autoDownloadAllowed(rule: {
  autoDownloadFromFriends: boolean;
  selfId: string | null | undefined;
  senderId: string;
  isFriend: (userId: string) => boolean;
}): boolean {
  if (!rule.autoDownloadFromFriends) return false;
  return (!!rule.selfId && rule.senderId === rule.selfId) || rule.isFriend(rule.senderId);
}

/** The pause before automatic retry number `attempt` (from 0); undefined when none is left. */
export function mediaRetryDelayMs(attempt: number, retryAfterMs?: number): number | undefined {
  const delay = MEDIA_AUTO_RETRY_DELAYS_MS[attempt];
  if (delay === undefined) return undefined;
  const asked = Number.isFinite(retryAfterMs) ? Math.min(retryAfterMs ?? 0, MEDIA_RETRY_AFTER_CAP_MS) : 0;
  return Math.max(delay, asked);
}

export const mediaKeyRecheckDelayMs = (attempt: number): number | undefined =>
  MEDIA_KEY_RECHECK_DELAYS_MS[attempt];

export interface MediaHistoryItem {
  readonly messageId: string;
  readonly fromUserId: string;
  readonly ts: number;
  readonly attachments: readonly Attachment[];
}

export interface GalleryEntry {
  readonly att: Attachment;
  readonly messageId: string;
  readonly fromUserId: string;
  readonly ts: number;
}

export interface GallerySection {
  readonly label: string;
  /** `index` is the entry's place in the flat list, which the viewer pages through. */
  readonly entries: readonly { readonly entry: GalleryEntry; readonly index: number }[];
}

export const flattenMediaHistory = (
  items: readonly MediaHistoryItem[],
  blocked?: ReadonlySet<string>,
): GalleryEntry[] =>
  items
    .filter((item) => !blocked?.has(item.fromUserId))
    .flatMap(({ messageId, fromUserId, ts, attachments }) =>
      imageAttachments(attachments).map((att) => ({ att, messageId, fromUserId, ts })),
    );

export function gallerySections(
  entries: readonly GalleryEntry[],
  labelOf: (ts: number) => string,
): GallerySection[] {
  const sections: { label: string; entries: { entry: GalleryEntry; index: number }[] }[] = [];
  entries.forEach((entry, index) => {
    const label = labelOf(entry.ts);
    const last = sections.at(-1);
    if (last?.label === label) last.entries.push({ entry, index });
    else sections.push({ label, entries: [{ entry, index }] });
  });
  return sections;
}
