/** One message of the gateway: a JSON object whose `type` says what it is. */
export interface Frame {
  readonly type: string;
  readonly [field: string]: unknown;
}

/** A frame that waits until the connection is authenticated again. */
export interface OutboxEntry {
  readonly msg: Frame;
  readonly queuedAt: number;
}
