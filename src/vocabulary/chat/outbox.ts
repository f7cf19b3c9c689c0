import type { SendFailureReason } from './sendFailures';

/** One message of the gateway: a JSON object whose `type` says what it is. */
export interface Frame {
  readonly type: string;
  readonly [field: string]: unknown;
}

/** A frame that waits until the connection is authenticated, or a message that the server hasn't confirmed yet. */
export interface OutboxEntry {
  readonly msg: Frame;
  readonly queuedAt: number;
  /** When the message was last written to the socket. It may or may not have arrived. */
  readonly writtenAt?: number;
  /** Set once sending has failed; the message isn't sent again automatically. */
  readonly failed?: SendFailureReason;
}
