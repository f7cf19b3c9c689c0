// Control frames on a file channel, each a JSON text. The file's bytes travel beside them, as binary messages.
import { fields, maybe, type ReadBy, type Reader, text } from '../../gateway/readers';
import { jsonObject } from '../../vocabulary/jsonObject';

const size: Reader<number> = (value) =>
  Number.isFinite(value) && Number(value) >= 0 ? Number(value) : undefined;
const offset: Reader<number> = (value) =>
  Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : undefined;

const readers = {
  /** From the sender: announces the file. */
  meta: fields({ transferId: text, size, sha256: text, name: maybe(text), mime: maybe(text) }),
  /** From the receiver: send from this byte on. */
  resume: fields({ offset }),
  /** From the sender: all bytes were sent. */
  eof: fields({}),
  /** From the receiver: the file is complete, checked and stored. */
  done: fields({}),
  /** From either device: the transfer has failed. */
  abort: fields({ reason: maybe(text) }),
};

type Readers = typeof readers;
export type FileFrame = { [T in keyof Readers]: { readonly t: T } & ReadBy<Readers[T]> }[keyof Readers];
export type FileMeta = Extract<FileFrame, { t: 'meta' }>;

export const encodeControlFrame = (frame: FileFrame): string => JSON.stringify(frame);

/** Null for a text that is no valid control frame. */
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

/** For the log, which never repeats text that came from outside. */
export const abortReasonLabel = (reason: string): string =>
  (ABORT_REASONS as readonly string[]).includes(reason) ? reason : 'other';
