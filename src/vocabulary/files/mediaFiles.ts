// Which media the client takes, and how it names and keeps them on the device.
import { DAY_MS } from '../dates/calendar';
import { stripNameInvisible } from '../invisible';
import { MAX_DIRECT_FILE_BYTES, MAX_FILE_NAME_LEN, MAX_MEDIA_FILE_BYTES } from '../limits';
import type { Attachment } from './media';

const MIB = 1_048_576;

const VIDEO_MIMES: readonly string[] = ['video/mp4', 'video/webm'];
const VOICE_MIMES: readonly string[] = ['audio/webm', 'audio/mp4'];
const MAX_VIDEO_DURATION_MS = DAY_MS;
const MAX_FILE_MIME_LEN = 100;
const FILE_MIME_RE = /^[a-z0-9][a-z0-9!#$&^_.+-]*\/[a-z0-9][a-z0-9!#$&^_.+-]*$/;
export const DEFAULT_FILE_MIME = 'application/octet-stream';
export const MAX_MEDIA_IMAGE_BYTES = 8 * MIB;
export const MAX_BLURHASH_LEN = 40;
/** Files have a limit of their own, see `maxStoreBytesFor`. */
export const MAX_STORE_ITEM_BYTES = 32 * MIB;
export const REPORT_EVIDENCE_UPLOAD_MAX_BYTES = 32 * MIB;
export const MEDIA_MAX_DIM = 1600;
export const MEDIA_WEBP_QUALITY = 0.82;
export const MEDIA_QUALITY_STEPS: readonly number[] = [0.82, 0.72, 0.62, 0.52, 0.42];
export const THUMB_MAX_DIM = 100;
export const PREPARABLE_MIMES: ReadonlySet<string> = new Set([
  'image/jpeg',
  'image/png',
  'image/webp',
  'image/gif',
]);
export const MEDIA_ID_RE = /^[A-Za-z0-9_-]{1,128}$/;
/** Frames carry digests as 64 lower-case hex digits. */
export const isSha256 = (value: string): boolean => /^[0-9a-f]{64}$/.test(value);
const FILE_STORE_EXT = 'file';
export const ALLOWED_MEDIA_EXTS: ReadonlySet<string> = new Set([
  'webp',
  'jpeg',
  'jpg',
  'png',
  'gif',
  FILE_STORE_EXT,
]);
const MEDIA_STORE_DIRS = { own: 'own', received: 'received', quarantine: 'quarantine' } as const;
/** Quarantine holds copies of media whose message was unsent, as evidence for a report. */
export type MediaStoreBucket = keyof typeof MEDIA_STORE_DIRS;
const UNSENT_QUARANTINE_MS = 7 * DAY_MS;

const TRAILING_EXT = /\.[a-z0-9]{1,5}$/i;

export const isVideoMime = (mime: string): boolean => VIDEO_MIMES.includes(mime);
export const isVoiceMime = (mime: string): boolean => VOICE_MIMES.includes(mime);

export function normalizeFileMime(mime: string | null | undefined): string {
  const plain = (mime ?? '').split(';', 1)[0]!.trim().toLowerCase();
  return plain.length <= MAX_FILE_MIME_LEN && FILE_MIME_RE.test(plain) ? plain : DEFAULT_FILE_MIME;
}

export function noteFileName(kind: string, mime: string): string {
  const name = kind === 'voice' ? 'Voice message' : 'Video message';
  const webm = mime === 'audio/webm' || mime === 'video/webm';
  return `${name}.${webm ? 'webm' : mime === 'audio/mp4' ? 'm4a' : 'mp4'}`;
}

export type VideoLook = Pick<Attachment, 'w' | 'h' | 'durationMs' | 'blurhash'>;

const within = (value: unknown, max: number): value is number =>
  typeof value === 'number' && value >= 1 && value <= max;

/** Keeps only the valid fields of a video's metadata. */
export function videoLook(raw: {
  w?: unknown;
  h?: unknown;
  durationMs?: unknown;
  blurhash?: unknown;
}): VideoLook {
  const { w, h, durationMs, blurhash } = raw;
  return {
    ...(within(w, 65535) && within(h, 65535) && { w: Math.round(w), h: Math.round(h) }),
    ...(within(durationMs, MAX_VIDEO_DURATION_MS) && { durationMs: Math.round(durationMs) }),
    ...(typeof blurhash === 'string' && within(blurhash.length, MAX_BLURHASH_LEN) && { blurhash }),
  };
}

const isSizeUpTo = (bytes: unknown, max: number): boolean =>
  typeof bytes === 'number' && bytes > 0 && bytes <= max;
export const isPlausibleFileSize = (bytes: unknown): boolean => isSizeUpTo(bytes, MAX_MEDIA_FILE_BYTES);
export const isPlausibleMediaSize = (bytes: unknown): boolean => isSizeUpTo(bytes, MAX_MEDIA_IMAGE_BYTES);

export const maxStoreBytesFor = (ext: string): number =>
  ext.toLowerCase() === FILE_STORE_EXT ? MAX_DIRECT_FILE_BYTES : MAX_STORE_ITEM_BYTES;

/** Scales a picture's size down until its longer side is at most `most`. */
export function fitWithin(w: number, h: number, most: number): { w: number; h: number } {
  if (w <= 0 || h <= 0) return { w: 0, h: 0 };
  const longer = Math.max(w, h);
  if (longer <= most) return { w, h };
  const scaled = (side: number) => Math.max(1, Math.round((side * most) / longer));
  return { w: scaled(w), h: scaled(h) };
}

/** Makes a file name from any sender safe to show and to save. */
export function safeFileName(name: string | null | undefined): string {
  const clean = stripNameInvisible(name ?? '')
    .replace(/[/\\]/g, '_')
    .trim();
  if (/^\.*$/.test(clean)) return 'file';
  if (clean.length <= MAX_FILE_NAME_LEN) return clean;
  const ext = TRAILING_EXT.exec(clean)?.[0] ?? '';
  return clean.slice(0, MAX_FILE_NAME_LEN - ext.length) + ext;
}

/** A picture's name, with the extension of the type that it was converted to. */
export function safeName(name: string, mime: string): string {
  const stem = name.replace(/[/\\]/g, '_').trim().slice(0, 200).replace(TRAILING_EXT, '').trim();
  return `${stem || 'image'}.${extForMime(mime)}`;
}

export const hasTrailingExt = (name: string): boolean => TRAILING_EXT.test(name);

export const extForMime = (mime: string): string =>
  PREPARABLE_MIMES.has(mime) ? mime.slice('image/'.length) : 'bin';

export function mimeForExt(ext: string): string {
  const lower = ext.toLowerCase();
  if (lower === FILE_STORE_EXT) return DEFAULT_FILE_MIME;
  return lower === 'webp' || lower === 'png' || lower === 'gif' ? `image/${lower}` : 'image/jpeg';
}

/** "bin" for a picture of an unsupported type, which the store refuses. */
export const storeExtFor = (att: Pick<Attachment, 'kind' | 'mime'>): string =>
  att.kind === 'image' ? extForMime(att.mime) : FILE_STORE_EXT;

export const isValidMediaRef = (mediaId: unknown, ext: string): boolean =>
  typeof mediaId === 'string' && MEDIA_ID_RE.test(mediaId) && ALLOWED_MEDIA_EXTS.has(ext.toLowerCase());

export const mediaOriginFor = (senderId: string, selfId: string | null | undefined): 'own' | 'received' =>
  selfId && senderId === selfId ? 'own' : 'received';

export function unsentKeepsQuarantine(
  notice: { readonly scope: string; readonly purge?: boolean; readonly fromUserId?: string },
  selfId: string | null | undefined,
): boolean {
  if (notice.scope !== 'dm' || notice.purge) return false;
  return notice.fromUserId === undefined || notice.fromUserId !== selfId;
}

export interface QuarantineName {
  readonly unsentAt: number;
  readonly mediaId: string;
  readonly ext: string;
}

export function quarantineFileName(mediaId: string, ext: string, unsentAt: number): string | undefined {
  if (!isValidMediaRef(mediaId, ext) || !Number.isSafeInteger(unsentAt) || unsentAt < 0) return undefined;
  return `${unsentAt}_${mediaId}.${ext.toLowerCase()}`;
}

export function parseQuarantineFileName(fileName: string): QuarantineName | undefined {
  const [, digits, mediaId = '', ext = ''] = /^(\d{1,16})_(.+)\.([a-z0-9]{1,5})$/i.exec(fileName) ?? [];
  const unsentAt = Number(digits);
  if (!Number.isSafeInteger(unsentAt) || !isValidMediaRef(mediaId, ext)) return undefined;
  return { unsentAt, mediaId, ext: ext.toLowerCase() };
}

/** Whether a quarantine copy is to be deleted: its time is over, or its name can't be trusted. */
export function quarantineDue(fileName: string, now: number): boolean {
  const unsentAt = parseQuarantineFileName(fileName)?.unsentAt;
  return unsentAt === undefined || unsentAt - now > DAY_MS || now - unsentAt >= UNSENT_QUARANTINE_MS;
}
