const NEVER_LEFT = 'never left this device while you were offline';

const FAILURES = {
  'not-friends': { label: "Couldn't send — you're not friends any more", retryable: false },
  throttled: { label: "Couldn't send — too many messages at once", retryable: true },
  empty: { label: "Couldn't send — the message was empty", retryable: false },
  'forward-unavailable': {
    label: "Couldn't send — the original or its pictures aren't available any more",
    retryable: false,
  },
  'too-long': { label: "Couldn't send — the message is too long", retryable: false },
  'secret-unavailable': {
    label: "Couldn't send — this device can't send secret messages right now",
    retryable: false,
  },
  'secret-no-identity': { label: "Couldn't send — they don't have secret chats set up", retryable: false },
  'not-member': { label: "Couldn't send — you're not in this conversation any more", retryable: false },
  'no-permission': { label: "Couldn't send — you can't post here", retryable: false },
  timeout: { label: "Couldn't send — no response from the server", retryable: true },
  'outbox-dropped': { label: `Couldn't send — it ${NEVER_LEFT}`, retryable: true },
  'secret-held': {
    label:
      "Couldn't send — the chat changed after you wrote this. Sending it again uses the chat as it is now.",
    retryable: true,
  },
  'secret-stale': { label: "Couldn't send — it waited too long. It can be sent again.", retryable: true },
  'secret-blocked': { label: "Couldn't send — this chat can't send right now (see below)", retryable: false },
} as const;

export type SendFailureCode = keyof typeof FAILURES;

/** A known code, or a reason that a newer server gave. */
export type SendFailureReason = SendFailureCode | (string & {});

const failureOf = (code: string) =>
  Object.hasOwn(FAILURES, code) ? FAILURES[code as SendFailureCode] : undefined;

export const dmFailureLabel = (code: SendFailureReason): string =>
  failureOf(code)?.label ?? "Couldn't send — the server refused this message";

/** `notRetryable` is set for a message with attachments, which can't be sent again. */
export const dmFailureRetryable = (code: SendFailureReason, notRetryable = false): boolean =>
  !notRetryable && failureOf(code)?.retryable === true;

export const outboxDropNotice = (n: number): string =>
  n === 1
    ? `A message couldn't be sent — it ${NEVER_LEFT}.`
    : `${n} messages couldn't be sent — they ${NEVER_LEFT}.`;
