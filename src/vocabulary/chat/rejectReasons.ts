/** Why the server refuses a direct message. */
export const DM_REJECT_REASONS = [
  'not-friends',
  'throttled',
  'empty',
  'forward-unavailable',
  'too-long',
  'secret-unavailable',
  'secret-no-identity',
] as const;

/** Why the server refuses a message to a group or a channel. */
export const CHAT_REJECT_REASONS = [
  'not-member',
  'no-permission',
  'throttled',
  'empty',
  'forward-unavailable',
  'too-long',
] as const;

/** Why the server doesn't send the whole text of a long message; after "retry" the client asks again. */
const MESSAGE_FULL_UNAVAILABLE_REASONS = ['unavailable', 'retry'] as const;

export type MessageFullUnavailableReason = (typeof MESSAGE_FULL_UNAVAILABLE_REASONS)[number];
