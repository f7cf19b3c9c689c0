/** A typing indicator disappears after this long without a new typing frame. */
export const TYPING_AUTOCLEAR_MS = 6000;
/** The composer reports the end of typing after this long without a change. */
export const TYPING_IDLE_MS = 2000;
/** Timeout of a request. Until then, the same request isn't sent again. */
export const WAITER_TIMEOUT_MS = 20_000;
/** How long an operation waits for the gateway to become live. */
export const LIVE_WAIT_MS = 10_000;
/** A message without an answer has failed after this long; time offline doesn't count. */
export const DM_ACK_TIMEOUT_MS = 15_000;
export const DM_ACK_SWEEP_MS = 5000;
/** Timeout for finding out from the history whether a message arrived. A silent connection is replaced earlier. */
export const SEND_SEARCH_TIMEOUT_MS = 60_000;
/** A list that was requested less than this long ago isn't requested again. */
const REPEATED_REQUEST_MS = 3000;
/** After this long without a connection, pending rows say that they wait for it. */
export const WAITING_FOR_CONNECTION_MS = 5000;

/** A request time in the future (the clock was set back) doesn't block a repeat. */
export function requestStillPending(sentAt: number | undefined, now: number, windowMs: number): boolean {
  if (sentAt === undefined) return false;
  const age = now - sentAt;
  return age >= 0 && age < windowMs;
}

/** Whether to send a request: not if the same one was sent a moment ago. Otherwise, `sentAt` notes it as sent now. */
export function beginRequest(sentAt: Map<string, number>, name: string, now: number): boolean {
  if (requestStillPending(sentAt.get(name), now, REPEATED_REQUEST_MS)) return false;
  sentAt.set(name, now);
  return true;
}
