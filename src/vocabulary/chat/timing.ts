import { PEEK_TIMEOUT_MS } from '../community/invites';

/** A typing mark goes out by itself after this long without a new one. */
export const TYPING_AUTOCLEAR_MS = 6000;
/** The composer reports the end of typing after this long without a change. */
export const TYPING_IDLE_MS = 2000;
/** How long a request waits for its answer, and blocks its own repeat. */
export const WAITER_TIMEOUT_MS = 20_000;
/** How long an operation waits for the gateway to become live. */
export const LIVE_WAIT_MS = 10_000;
/** Live time after which an unanswered send has failed. */
export const DM_ACK_TIMEOUT_MS = 15_000;
export const DM_ACK_SWEEP_MS = 5000;
/** How long the history may take to say whether a send has arrived. A line that went silent is replaced before. */
export const SEND_SEARCH_TIMEOUT_MS = 60_000;
const ROSTER_REQUEST_WINDOW_MS = 3000;
/** Pending rows read as waiting once the gateway has been away for this long. */
export const WAITING_FOR_CONNECTION_MS = 5000;

/** A request that seems to lie in the future (the clock was set back) doesn't block. */
export function requestStillPending(sentAt: number | undefined, now: number, windowMs: number): boolean {
  if (sentAt === undefined) return false;
  const age = now - sentAt;
  return age >= 0 && age < windowMs;
}

export const rosterRequestBlocks = (sentAt: number | undefined, now: number): boolean =>
  requestStillPending(sentAt, now, ROSTER_REQUEST_WINDOW_MS);

export const peekRequestBlocks = (sentAt: number | undefined, now: number): boolean =>
  requestStillPending(sentAt, now, PEEK_TIMEOUT_MS);
