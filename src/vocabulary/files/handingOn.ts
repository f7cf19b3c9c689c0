// The name and type with which a file is saved or opened outside the app. Both come from the sender: don't trust them.
import { stripNameInvisible } from '../invisible';
import { DEFAULT_FILE_MIME, extForMime, hasTrailingExt } from './mediaFiles';

const MAX_NAME_LEN = 200;
const NAMELESS = 'received-file';
/** The type of an Android package. No file is handed over under it, as a tap would install it. */
const PACKAGE_TYPE = 'application/vnd.android.package-archive';
const PACKAGE_EXTS: ReadonlySet<string> = new Set(['apk', 'apex', 'apks', 'xapk', 'apkm']);

const HALF = '[a-z0-9][a-z0-9!#$&^_.+-]{0,126}';
const TYPE_RE = new RegExp(`^${HALF}/${HALF}$`);

const OFFICE = 'application/vnd.openxmlformats-officedocument';
const TYPES: ReadonlyMap<string, string> = new Map([
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['png', 'image/png'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['bmp', 'image/bmp'],
  ['heic', 'image/heic'],
  ['pdf', 'application/pdf'],
  ['txt', 'text/plain'],
  ['md', 'text/markdown'],
  ['csv', 'text/csv'],
  ['json', 'application/json'],
  ['xml', 'text/xml'],
  ['rtf', 'application/rtf'],
  ['doc', 'application/msword'],
  ['docx', `${OFFICE}.wordprocessingml.document`],
  ['xls', 'application/vnd.ms-excel'],
  ['xlsx', `${OFFICE}.spreadsheetml.sheet`],
  ['ppt', 'application/vnd.ms-powerpoint'],
  ['pptx', `${OFFICE}.presentationml.presentation`],
  ['mp3', 'audio/mpeg'],
  ['m4a', 'audio/mp4'],
  ['aac', 'audio/aac'],
  ['ogg', 'audio/ogg'],
  ['opus', 'audio/opus'],
  ['wav', 'audio/wav'],
  ['flac', 'audio/flac'],
  ['mp4', 'video/mp4'],
  ['m4v', 'video/mp4'],
  ['webm', 'video/webm'],
  ['mkv', 'video/x-matroska'],
  ['mov', 'video/quicktime'],
  ['3gp', 'video/3gpp'],
  ['zip', 'application/zip'],
  ['gz', 'application/gzip'],
  ['tar', 'application/x-tar'],
  ['7z', 'application/x-7z-compressed'],
  ['rar', 'application/vnd.rar'],
]);

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

const extensionOf = (name: string): string | undefined =>
  /[^/\\]\.([a-z0-9]{1,8})$/i.exec(name)?.[1]?.toLowerCase();

/** A MIME type without its parameters, in lower case. */
const bareType = (mime: string) => mime.split(';', 1)[0]!.trim().toLowerCase();

/**
 * The MIME type with which another app is asked to open a file. The extension of the name counts more than the type
 * that the sender claims.
 */
export function viewType(name: string, claimedMime: string | undefined): string {
  const whole = decoded(name);
  // An app that takes the name for a URL ignores everything from "?" or "#" on.
  const ext = extensionOf(whole.replace(/[?#].*$/s, ''));
  const exts = [ext, extensionOf(whole)];
  if (exts.some((each) => each !== undefined && PACKAGE_EXTS.has(each))) return DEFAULT_FILE_MIME;
  const known = ext && TYPES.get(ext);
  if (known) return known;
  const claimed = bareType(claimedMime ?? '');
  return TYPE_RE.test(claimed) && claimed !== PACKAGE_TYPE ? claimed : DEFAULT_FILE_MIME;
}

/**
 * The name of a copy saved outside the app: without a path, invisible characters or leading dots, and with the
 * extension of its type where there is one.
 */
export function exportName(name: string, mime: string): string {
  const clean =
    stripNameInvisible(name)
      .replace(/[\u0000-\u001f\u007f]/g, '')
      .replace(/[/\\]/g, '_')
      .replace(/^\.+/, '')
      .replace(/[.\s]+$/, '')
      .trim() || NAMELESS;
  const ext = extForMime(bareType(mime));
  const named = hasTrailingExt(clean) || ext === 'bin' ? clean : `${clean}.${ext}`;
  if (named.length <= MAX_NAME_LEN) return named;
  const dot = named.lastIndexOf('.');
  const ending = dot > 0 && named.length - dot < MAX_NAME_LEN ? named.slice(dot) : '';
  return named.slice(0, MAX_NAME_LEN - ending.length) + ending;
}

export type SaveOutcome = 'saved' | 'cancelled' | 'unavailable' | 'failed';

/** Null when there is nothing to tell. */
export const SAVE_NOTICES = {
  saved: 'Saved to your device.',
  cancelled: null,
  unavailable: "That file isn't on this phone any more.",
  failed: "Couldn't save that file — try again.",
} as const satisfies Readonly<Record<SaveOutcome, string | null>>;
