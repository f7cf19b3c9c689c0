// What the two ends of a file channel have in common.
import type { Bytes } from '../../e2e/bytes';
import type { Clock } from '../../platform/clock';
import type { DataChannel } from '../../platform/webrtc';
import type { FileFrame } from './fileFrames';

/** Both ends know it from the server before they meet. */
export interface TransferredFile {
  readonly transferId: string;
  readonly size: number;
  /** 64 lower-case hex digits. */
  readonly sha256: string;
}

/** What an end can do on its channel. */
export interface FileLine {
  readonly clock: Clock;
  /** What can't be written any more is dropped. */
  say(frame: FileFrame): void;
  progress(): void;
  succeed(): void;
  fail(error: unknown): void;
}

/** What one end does with frames and bytes, one after another. What it throws ends the channel. */
export interface FileEnd {
  /** How many bytes are across. */
  readonly moved: number;
  readonly isComplete: boolean;
  open(channel: DataChannel): void;
  take(frame: FileFrame): void | Promise<void>;
  takeBytes(bytes: Bytes): void | Promise<void>;
  /** Nothing of it may happen afterwards. */
  stop(): void;
}
