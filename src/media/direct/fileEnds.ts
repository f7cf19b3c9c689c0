// What the sender and the receiver of a file channel have in common.
import type { Bytes } from '../../e2e/bytes';
import type { Clock } from '../../platform/clock';
import type { DataChannel } from '../../platform/network/webrtc';
import type { FileFrame } from './fileFrames';

/** What both devices know of the file from the server before they connect. */
export interface TransferredFile {
  readonly transferId: string;
  readonly size: number;
  /** 64 lower-case hex digits. */
  readonly sha256: string;
}

/** What the sender or receiver can do with its channel. */
export interface FileLine {
  readonly clock: Clock;
  /** Sends a frame; does nothing once the channel has closed. */
  say(frame: FileFrame): void;
  progress(): void;
  succeed(): void;
  fail(error: unknown): void;
}

/**
 * The sender or the receiver of a file. It gets frames and bytes one after another; an error thrown meanwhile ends the
 * channel.
 */
export interface FileEnd {
  /** How many bytes have been transferred. */
  readonly moved: number;
  readonly isComplete: boolean;
  open(channel: DataChannel): void;
  take(frame: FileFrame): void | Promise<void>;
  takeBytes(bytes: Bytes): void | Promise<void>;
  /** Ends the transfer; callbacks still on their way do nothing. */
  stop(): void;
}
