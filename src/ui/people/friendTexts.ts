// Texts of the friend screens.
import {
  IDENTITY_TOO_SOON_MESSAGE,
  MAX_DISPLAY_NAME_LEN,
  MIN_DISPLAY_NAME_LEN,
} from '../../vocabulary/limits';

export const FRIEND_REQUEST_WAITING = 'Waiting for them to accept';
export const ACCEPTING = 'Accepting…';
export const DECLINING = 'Declining…';
const FRIEND_REQUEST_SENT_NEXT = 'You can message them once they accept.';

/** For a request that reached somebody. `isFriend`: they had sent one too, so both are friends now. */
export const landedRequestText = (name: string, isFriend: boolean): string =>
  isFriend ? `You and ${name} are friends now.` : `Request sent to ${name}. ${FRIEND_REQUEST_SENT_NEXT}`;

const FRIEND_ERRORS: ReadonlyMap<string, string> = new Map([
  ['not-found', 'No one with that handle — check the name and #number.'],
  ['already-friends', "You're already friends."],
  ['request-pending', 'A request is already pending.'],
  ['no-request', 'That request no longer exists.'],
  ['you-blocked', "You've blocked them — unblock them first."],
]);

/** Refusals of a change of one's own name or number. */
const IDENTITY_ERRORS: ReadonlyMap<string, string> = new Map([
  [
    'bad-name',
    `A display name must be ${MIN_DISPLAY_NAME_LEN}–${MAX_DISPLAY_NAME_LEN} characters and can't contain “#”.`,
  ],
  ['bad-number', 'A #number must be exactly 4 digits.'],
  ['number-taken', 'That Name#number is taken — pick a different number.'],
  ['identity-too-soon', IDENTITY_TOO_SOON_MESSAGE],
  ['name-full', 'That display name is full — try a slightly different one.'],
]);

/** A sentence for the server's refusal code; null without a code. */
export function friendErrorText(code: string | null): string | null {
  if (!code) return null;
  return FRIEND_ERRORS.get(code) ?? IDENTITY_ERRORS.get(code) ?? 'Could not complete that.';
}

export const isIdentityError = (code: string): boolean => IDENTITY_ERRORS.has(code);

export const cancelFriendRequestConfirm = (name: string) => ({
  title: `Cancel your friend request to ${name}?`,
  body: 'They won’t see it any more. You can send a new one later.',
  confirm: 'Cancel request',
  keep: 'Keep waiting',
});

export const shareHandleText = (handle: string): string =>
  `Add me on Rozerivu: ${handle} (Friends › Add a friend)`;

/** Takes the handle out of a pasted `shareHandleText`; any other text stays as it is. */
export const withoutShareText = (text: string): string =>
  /Add me on Rozerivu: (.+?#\d{4})/.exec(text)?.[1] ?? text;
