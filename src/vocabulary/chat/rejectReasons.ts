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
