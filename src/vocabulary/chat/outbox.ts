import type { SendFailureReason } from './sendFailures';

/** One message of the gateway: a JSON object whose `type` says what it is. */
export interface Frame {
  readonly type: string;
  readonly [field: string]: unknown;
}

/** A frame that waits until the connection is authenticated again, or a text whose fate is open. */
export interface OutboxEntry {
  readonly msg: Frame;
  readonly queuedAt: number;
  /** When the text was last written. Nobody knows yet whether it has arrived. */
  readonly writtenAt?: number;
  /** Why the text doesn't go out by itself any more. */
  readonly failed?: SendFailureReason;
}
