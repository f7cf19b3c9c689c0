// What the two ends of a file channel say to one another beside the bytes: one JSON text for each frame.
import { fields, maybe, type ReadBy, type Reader, text } from '../../gateway/readers';
import { jsonObject } from '../../vocabulary/jsonObject';

const size: Reader<number> = (value) =>
  Number.isFinite(value) && Number(value) >= 0 ? Number(value) : undefined;
const offset: Reader<number> = (value) =>
  Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : undefined;

const readers = {
  /** The sender: this is the file. */
  meta: fields({ transferId: text, size, sha256: text, name: maybe(text), mime: maybe(text) }),
  /** The receiver: send from this byte on. */
  resume: fields({ offset }),
  /** The sender: that was all. */
  eof: fields({}),
  /** The receiver: the file is sound, and kept. */
  done: fields({}),
  /** Either: it won't do. */
  abort: fields({ reason: maybe(text) }),
};

type Readers = typeof readers;
export type FileFrame = { [T in keyof Readers]: { readonly t: T } & ReadBy<Readers[T]> }[keyof Readers];
export type FileMeta = Extract<FileFrame, { t: 'meta' }>;

export const encodeControlFrame = (frame: FileFrame): string => JSON.stringify(frame);

/** Null for anything else. */
export function decodeControlFrame(message: string): FileFrame | null {
  const value = jsonObject(message);
  const type = value?.t;
  if (typeof type !== 'string' || !Object.hasOwn(readers, type)) return null;
  return (readers[type as keyof Readers](value) as FileFrame | undefined) ?? null;
}

const ABORT_REASONS = [
  'connection',
  'protocol',
  'hash-mismatch',
  'finalize-failed',
  'aborted',
  'rejected',
] as const;
export type AbortReason = (typeof ABORT_REASONS)[number];

/** For the log, which takes no text that somebody else made up. */
export const abortReasonLabel = (reason: string): string =>
  (ABORT_REASONS as readonly string[]).includes(reason) ? reason : 'other';
