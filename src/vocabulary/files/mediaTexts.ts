import { pad2 } from '../dates/calendar';
import { MAX_MEDIA_FILE_BYTES } from '../limits';
import type { MediaOutcome, MediaRequestState, MediaUploadRefusedReason, UploadRefusal } from './media';
import type { RetentionPick } from './retention';

export type FormatBytes = (bytes: number) => string;

interface RetentionCopy {
  readonly short: string;
  readonly label: string;
  readonly hint: string;
}

const MEDIA_RETENTION_COPY: Readonly<Record<'30d' | '1d', RetentionCopy>> = {
  '30d': {
    short: '30 days',
    label: 'Kept 30 days',
    hint: 'Every device of everyone in the conversation can load it for 30 days, including a new phone.',
  },
  '1d': {
    short: '1 day',
    label: 'Kept 1 day',
    hint: 'Gone from the server after a day. Devices that loaded it keep their copy.',
  },
};
const MEDIA_DIRECT_COPY: RetentionCopy = {
  short: 'Direct only',
  label: 'Direct only',
  hint: 'Never stored on the server: it goes straight from your device to theirs while both apps are open. If someone reports it, their copy is uploaded for the admin to see (files up to 32 MB).',
};

export const ONLY_COPIES_LOST =
  'What you sent as Direct only is kept on this phone alone, and is lost if it hasn’t arrived yet.';

export function retentionPickCopy(pick: RetentionPick | undefined): RetentionCopy | undefined {
  if (pick === 'direct') return MEDIA_DIRECT_COPY;
  return pick === '30d' || pick === '1d' ? MEDIA_RETENTION_COPY[pick] : undefined;
}

export const directForcedHint = (formatBytes: FormatBytes): string =>
  `Over ${formatBytes(MAX_MEDIA_FILE_BYTES)}, so this goes straight to their devices (Direct only) while both apps are open.`;

export const mediaTierFallbackText =
  'Sent the older way, kept 72 hours: nobody in this conversation has a device that can hold the key yet.';

export type MediaTileState =
  | 'ready'
  | 'placeholder'
  | 'retrying'
  | 'failed'
  | 'disk-full'
  | 'expired'
  | 'requested'
  | 'unservable'
  | 'not-allowed'
  | 'deleted'
  | 'waiting-key'
  | 'key-unavailable';

export type TileAction = 'want' | 'load' | 'retry' | 'request';

export interface TileCopy {
  readonly label: string;
  /** The text for a screen reader, made from the item's spoken name, such as "Image". */
  readonly a11y: (name: string) => string;
  readonly action?: TileAction;
}

/** `exhausted`: no automatic retry is left. */
export function mediaTileStateFor(outcome: MediaOutcome, exhausted: boolean): MediaTileState {
  if (outcome === 'retry') return exhausted ? 'failed' : 'retrying';
  if (outcome === 'need-key') return 'waiting-key';
  // Only the download of a file can be cancelled, never that of a picture.
  return outcome === 'cancelled' ? 'placeholder' : outcome;
}

const lowerFirst = (name: string): string => name.charAt(0).toLowerCase() + name.slice(1);

interface ExpiredTileCopy extends TileCopy {
  /** Texts for places that don't offer to request the media again. */
  readonly noteLabel: string;
  readonly noteA11y: (name: string) => string;
}

export const MEDIA_TILE_COPY: Readonly<Record<Exclude<MediaTileState, 'ready' | 'expired'>, TileCopy>> & {
  readonly expired: ExpiredTileCopy;
} = {
  placeholder: { label: 'Load image', a11y: (name) => `Load ${lowerFirst(name)}`, action: 'load' },
  retrying: { label: 'Retrying…', a11y: (name) => `${name}, retrying` },
  failed: { label: 'Couldn’t load', a11y: (name) => `${name} couldn’t load. Try again`, action: 'retry' },
  'disk-full': {
    label: 'Storage full',
    a11y: (name) => `${name} couldn’t load, as this device has no room left. Try again`,
    action: 'retry',
  },
  expired: {
    label: 'Request',
    a11y: (name) => `${name} expired on the server. Request it again`,
    action: 'request',
    noteLabel: 'Expired',
    noteA11y: (name) => `${name} expired on the server`,
  },
  requested: { label: 'Requested…', a11y: (name) => `${name} requested, waiting for a device that has it` },
  unservable: { label: 'Not available', a11y: (name) => `${name} is not available on any device` },
  'not-allowed': { label: 'No access', a11y: (name) => `${name}, you no longer have access` },
  deleted: { label: 'Deleted', a11y: (name) => `${name} was deleted` },
  'waiting-key': {
    label: 'Getting the key…',
    a11y: (name) => `${name}, waiting for a device that can unlock it`,
  },
  'key-unavailable': { label: 'Can’t open here', a11y: (name) => `${name} can’t be opened on this device` },
};

type DrawnTileState = keyof typeof MEDIA_TILE_COPY;

/** `canRequest`: this place offers to ask for expired pictures. */
export function mediaTileFace(state: DrawnTileState, canRequest: boolean): TileCopy {
  if (state !== 'expired' || canRequest) return MEDIA_TILE_COPY[state];
  const { noteLabel, noteA11y } = MEDIA_TILE_COPY.expired;
  return { label: noteLabel, a11y: noteA11y };
}

/** What a tile does once the server has answered the request for an expired picture. */
type MediaRequestStep = { readonly kind: 'load' } | { readonly kind: 'show'; readonly state: DrawnTileState };

export function mediaRequestStep(state: MediaRequestState): MediaRequestStep {
  switch (state) {
    case 'available':
      return { kind: 'load' };
    case 'waiting':
      return { kind: 'show', state: 'requested' };
    case 'retry':
      return { kind: 'show', state: 'expired' };
    default:
      return { kind: 'show', state };
  }
}

export type FileCardState =
  | 'idle'
  | 'downloading'
  | 'ready'
  | 'failed'
  | 'disk-full'
  | 'expired'
  | 'deleted'
  | 'not-allowed'
  | 'waiting-key'
  | 'key-unavailable';

export function fileCardStateFor(outcome: MediaOutcome): FileCardState {
  switch (outcome) {
    case 'cancelled':
      return 'idle';
    case 'need-key':
      return 'waiting-key';
    case 'ready':
    case 'disk-full':
    case 'expired':
    case 'deleted':
    case 'not-allowed':
    case 'key-unavailable':
      return outcome;
    default:
      return 'failed';
  }
}

interface FileCardCopy {
  readonly status: string;
  readonly action?: 'download' | 'cancel' | 'retry';
}

export const FILE_CARD_COPY: Readonly<Record<FileCardState, FileCardCopy>> = {
  idle: { status: 'Not downloaded', action: 'download' },
  downloading: { status: 'Downloading…', action: 'cancel' },
  ready: { status: 'On this device' },
  failed: { status: 'Couldn’t download', action: 'retry' },
  'disk-full': { status: 'No room left on this device', action: 'retry' },
  expired: { status: 'No longer available' },
  deleted: { status: 'Deleted' },
  'not-allowed': { status: 'No access' },
  'waiting-key': { status: 'Getting the key…' },
  'key-unavailable': { status: 'Can’t open here' },
};

export const UNKNOWN_ATTACHMENT_COPY = {
  title: 'Update Rozerivu to view this attachment',
  short: 'Update to view',
} as const;

/** "4:05" or "1:00:00"; undefined when the length is unknown or invalid. */
export function formatVideoDuration(ms: number | undefined): string | undefined {
  if (ms === undefined || !Number.isFinite(ms) || ms <= 0) return undefined;
  const total = Math.round(ms / 1000);
  const hours = Math.floor(total / 3600);
  const minutes = Math.floor(total / 60) % 60;
  const seconds = pad2(total % 60);
  return hours > 0 ? `${hours}:${pad2(minutes)}:${seconds}` : `${minutes}:${seconds}`;
}

/** " (3 MB of 5 MB used)", or nothing when the server did not send both numbers. */
export function storageUsedSuffix(refusal: UploadRefusal, formatBytes: FormatBytes): string {
  const { usedBytes, quotaBytes } = refusal;
  if (usedBytes === undefined || quotaBytes === undefined) return '';
  return ` (${formatBytes(usedBytes)} of ${formatBytes(quotaBytes)} used)`;
}

const UPLOAD_REFUSED: Readonly<Record<Exclude<MediaUploadRefusedReason, 'quota'>, string>> = {
  ceiling:
    'The server’s storage is full for everyone right now. Your attachments are still here — try again later.',
  rate: 'You’ve uploaded a lot today. Your attachments are still here — try again later.',
  'storage-off': 'This server isn’t taking attachments right now. Your attachments are still here.',
  'too-large': 'One of these is too large for the server.',
  'channel-key':
    'Couldn’t get this channel’s picture key right now. Your attachments are still here; try again in a moment.',
  'kind-off':
    'This server isn’t taking some of these right now (files, videos or notes). Remove them to send the rest.',
  'direct-off': 'Direct only isn’t available right now. Pick 30 days or 1 day to send these.',
  denied: 'The server wouldn’t take these attachments. They’re still here if you want to try again.',
};

export function mediaUploadRefusedText(refusal: UploadRefusal, formatBytes: FormatBytes): string {
  if (refusal.reason !== 'quota') return UPLOAD_REFUSED[refusal.reason] ?? UPLOAD_REFUSED.denied;
  return `Your server storage is full${storageUsedSuffix(refusal, formatBytes)}. Send as 1 day, or remove older server copies under You › Images & files.`;
}

export function attachOverflowText(filesAllowed: boolean, bytes: number): string {
  if (bytes === 0) return 'That file is empty, so there is nothing to attach.';
  return filesAllowed
    ? `That file is too large to attach here — up to ${MAX_MEDIA_FILE_BYTES / 1048576} MB.`
    : 'That file can’t be attached here — images up to 8 MB only.';
}

export const reportEvidenceNote = (name: string): string =>
  `The admin will see your recent messages with ${name}, including the pictures, videos and files in them.`;

export function mediaServerUsageText(
  usage: { readonly usedBytes: number; readonly quotaBytes: number } | undefined,
  formatBytes: FormatBytes,
): string {
  if (!usage) return 'Couldn’t reach the server for your usage right now.';
  const used = formatBytes(usage.usedBytes);
  const quota = formatBytes(usage.quotaBytes);
  return `${used} of ${quota} used. Everything you send counts until it expires or you remove it; when the space is full, send as “1 day” or remove older copies here.`;
}

/** The kind of conversation that holds a message with media, for the list of server copies. */
export function mediaUsageWhereLabel(ref: string): string {
  if (ref.startsWith('dm:')) return 'a direct message';
  return ref.startsWith('group:') ? 'a group' : 'a channel';
}
