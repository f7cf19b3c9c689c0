// The questions that the secret chats ask before they act, and their texts for refusals and news.
import { browserDevice } from '../../platform/device';
import type { SecretNotice } from '../sync/syncState';
import type { SecretConfirmRequest, SecretDeviceInfo } from '../vault/types';

/** The word for a device in these texts. */
export type SecretDeviceWord = 'phone' | 'computer';

export interface SecretDialogText {
  readonly message: string;
  readonly detail: string;
  readonly ok: string;
  /** The same question with numbers to compare, behind a button of its own. */
  readonly numbers?: SecretDialogText;
  readonly checkbox?: { readonly label: string; readonly checked: boolean };
}

export const SECRET_SHOW_NUMBERS = 'Show numbers';

export interface NamedDevice {
  readonly label?: string;
  readonly platform: string;
}

export const deviceWord = ({ label = '', platform }: NamedDevice): SecretDeviceWord =>
  browserDevice(label) ?? (platform === 'android' ? 'phone' : 'computer');

/** The settings page of the secret chats. */
export const SECRET_CHATS_PATH = 'You › Account & security › Secret chats';

/** Where a friend finds the code and number to compare with this phone's. */
export const SECRET_NUMBER_PATH = 'your profile › Verify in person';

const groups = (numbers: readonly string[]): string => numbers.join('  ');
const paragraphs = (...texts: readonly (string | false | undefined)[]): string =>
  texts.filter(Boolean).join('\n\n');
const named = (device: SecretDeviceInfo): string => `${device.label} (${deviceWord(device)})`;
const quoted = (device: SecretDeviceInfo): string => `"${device.label}" (${deviceWord(device)})`;

type Request<Kind extends SecretConfirmRequest['kind']> = Extract<
  SecretConfirmRequest,
  { readonly kind: Kind }
>;

function approveText(request: Request<'approve'>): SecretDialogText {
  const { label, fingerprint, own, via } = request;
  const word = deviceWord(request);
  const numbers = {
    message: `Let "${label}" read your secret chats?`,
    detail: paragraphs(
      `Only approve this if you are setting up this ${word} right now, and its screen shows these numbers:`,
      groups(fingerprint),
      own.length > 0 &&
        via !== 'pair' &&
        `This phone's own numbers, which the new device will ask you to check: ${groups(own)}`,
      'If the numbers differ, or you did not start this, choose Cancel.',
    ),
    ok: 'Approve',
  };
  const message = `Add "${label}" (${word}) to your secret chats?`;
  if (via === 'pair') {
    const detail = `Only say yes if that ${word} is in your hand and just scanned the code on this screen. It will be able to read your secret chats.`;
    return { message, detail, ok: 'Add', numbers };
  }
  if (via !== 'scan') return numbers;
  const detail = `Only if that ${word} is with you and you just scanned the code on its screen. It will be able to read your secret chats.`;
  return { message, detail, ok: 'Add', numbers };
}

function restoreText(request: Request<'restore'>): SecretDialogText {
  const { label, others, stale } = request;
  const list = others.map(named).join(', ');
  const next = `Your other devices: ${list}. Next you choose whether to remove them.`;
  return {
    message: `Restore your secret chats on ${label}? This uses your recovery key.`,
    detail: paragraphs(
      others.length > 0 ? next : 'No other device can read your secret chats now.',
      stale &&
        'Messages sent after you saved this recovery key can only come back from another device you keep.',
    ),
    ok: 'Restore',
    ...(others.length > 0 && { checkbox: { label: 'Remove your other devices', checked: true } }),
  };
}

function safetyText(request: Request<'verify' | 'accept' | 'repin'>, name = ''): SecretDialogText {
  const who = name || 'this contact';
  const numbers = groups(request.safety);
  if (request.kind === 'verify' && request.scanned) {
    return {
      message: `Mark ${who} as verified?`,
      detail: paragraphs(
        'The code you scanned matches. Only continue if you scanned it on their own device, with them, just now. Their safety number:',
        numbers,
      ),
      ok: 'Verified',
    };
  }
  const [message, ok] = {
    verify: [`Mark ${who} as verified?`, 'Verified'] as const,
    accept: [`Accept ${who}’s new safety number?`, 'Accept'] as const,
    repin: [`Trust ${who} again?`, 'Trust again'] as const,
  }[request.kind];
  return {
    message,
    detail: paragraphs(
      'Only continue if you compared this safety number with them in person (or on a call you trust), and every group matches:',
      numbers,
      `They find theirs in Rozerivu on their device: ${SECRET_NUMBER_PATH} › Compare numbers instead.`,
      request.kind === 'accept' &&
        request.linked === false &&
        'Their old identity did not vouch for this change.',
      'If anything differs, choose Cancel.',
    ),
    ok,
  };
}

function leaveDetail({ lastDevice, recoveryKey }: Request<'leave'>): string {
  if (!lastDevice)
    return 'This phone will no longer be able to read your secret chats, older messages included. Your other devices keep what they can read now.';
  const after = recoveryKey ? 'only your recovery key brings them back' : 'they can only be started fresh';
  return `This is the only device that can read your secret chats. Afterwards ${after}, and your contacts will see that your safety number changed.`;
}

/** `name`: the friend whom the question is about. */
export function secretConfirmText(
  request: SecretConfirmRequest,
  name?: string,
): SecretDialogText | undefined {
  switch (request.kind) {
    case 'create':
      return {
        message: 'Set up secret chats on this phone?',
        detail:
          'This phone becomes the first device that can read your secret chats. If you already use secret chats on another device, choose Cancel and approve this phone from that device instead.',
        ok: 'Set up',
      };
    case 'approve':
      return approveText(request);
    case 'remove':
      return {
        message: `Remove "${request.label}" from your secret chats?`,
        detail: `That ${deviceWord(request)} will no longer be able to read new secret messages.`,
        ok: 'Remove',
      };
    case 'lost':
      return {
        message: `Remove ${request.lost.map(quoted).join(', ')} and change your keys?`,
        detail: paragraphs(
          `These keep your new keys: ${request.kept.map(named).join(', ')}.`,
          'Every other device loses access to new secret messages. Your friends will see a note that your keys changed; your earlier secret messages stay readable on the devices you keep.',
        ),
        ok: 'Remove and change keys',
      };
    case 'recovery-save':
      return {
        message: request.replace ? 'Use this new recovery key?' : 'Save this recovery key?',
        detail: `${request.replace ? 'Your old recovery key stops working. ' : ''}Only if you wrote it down or saved it in a password manager. With your password, it can bring back — and read — all your secret chats.`,
        ok: 'Save it',
      };
    case 'recovery-remove':
      return {
        message: 'Remove your recovery key?',
        detail: 'It stops working at once. You can make a new one at any time.',
        ok: 'Remove',
      };
    case 'restore':
      return restoreText(request);
    case 'reset':
      return request.certified
        ? {
            message: 'Start your secret chats fresh?',
            detail: paragraphs(
              'Every other device loses access and must be approved again, and your contacts will see that your safety number changed.',
              'Your messages so far stay readable on this phone and on those that you approve from it. If you lose all of these, no recovery key brings those messages back.',
            ),
            ok: 'Start fresh',
          }
        : {
            message: 'Start your secret chats fresh from this phone?',
            detail:
              'This waits 3 days, and any device that still has your secret chats can stop it. Your contacts will see that your safety number changed.',
            ok: 'Start fresh',
          };
    case 'leave':
      return {
        message: 'Remove this phone from your secret chats?',
        detail: leaveDetail(request),
        ok: 'Remove',
      };
    case 'join':
      return {
        message: 'Finish setting up secret chats on this phone?',
        detail: paragraphs(
          'Only continue if these are exactly the numbers the approving device showed as its own in its confirmation dialog — it still shows them under the approval it is running:',
          groups(request.approver),
          request.takeover &&
            "This replaces this phone's current secret-chats keys, which it stopped trusting.",
          'If they differ, or you are not approving it right now, choose Cancel.',
        ),
        ok: 'Finish',
      };
    case 'wipe':
      return {
        message: 'Forget your secret chats on this phone?',
        detail: request.sole
          ? 'This is the only device that has your secret chats. If you forget them, nobody can read your earlier secret messages any more, your secret chats can only be started fresh, and your friends will see your safety number change. This cannot be undone.'
          : 'Its secret-chats keys are deleted. This cannot be undone.',
        ok: 'Forget',
      };
    case 'verify':
    case 'accept':
    case 'repin':
      return safetyText(request, name);
    default:
      return undefined;
  }
}

export const secretKeysChangedYesText = (): Pick<SecretDialogText, 'message' | 'detail' | 'ok'> => ({
  message: 'Did you change your keys on another device?',
  detail:
    'Only say yes if you did this yourself, on one of your own devices. This device will then send secret messages again before its new keys arrive.',
  ok: 'Yes, this was me',
});

/** What would be lost with the keys of this phone. */
export type SecretSignOutStake = 'sole-device' | 'sole-device-with-key' | 'fresh-start' | 'one-device';

const SIGN_OUT: Readonly<Record<SecretSignOutStake, string>> = {
  'sole-device':
    'This is the only device that can read your secret chats. If you remove them, nobody can read your earlier secret messages any more, your secret chats can only be started fresh, and your friends will see your safety number change. If you keep them, they’re here when you sign back in.',
  'sole-device-with-key':
    'This is the only device that can read your secret chats. If you remove them, only your recovery key brings them back, and your friends will see your safety number change. If you keep them, they’re here when you sign back in.',
  'fresh-start':
    'This phone asked to start your secret chats fresh. If you remove them, that still takes effect, but then none of your devices can read your secret chats, and you have to ask and wait once more. If you keep them, they’re here when you sign back in.',
  'one-device':
    'If you keep them, they’re here when you sign back in. If you remove them, this phone can no longer read new secret messages and its secret-chats keys are deleted.',
};

export const secretSignOutText = (stake: SecretSignOutStake) => ({
  title: 'Keep secret chats on this phone?',
  body: SIGN_OUT[stake],
  remove: 'Remove them',
  keep: 'Keep them',
});

const REFUSALS = new Map(
  Object.entries({
    declined: 'Cancelled.',
    unanswered: 'No answer from the server yet — check your connection. Nothing was lost.',
    later: 'The server hasn’t done it yet. It happens by itself as soon as the server can.',
    disabled: 'Secret chats are switched off on this server.',
    'rate-limited': 'Too many changes for now — try again later.',
    stale: 'Another device changed your devices at the same moment — try again.',
    exists: 'Secret chats are already set up on your account. Approve this device from one of your others.',
    'no-identity': 'Secret chats aren’t set up on your account yet.',
    'not-claimed': 'This device isn’t approved for your secret chats.',
    pending: 'A request to start fresh is already waiting.',
    disowned:
      'You said your keys were not changed by you, so this phone changes nothing under them. Start fresh below: every other device loses access.',
    'known-device':
      'This device was part of your secret chats before. Approve it again from one of your others.',
  }),
);

export const secretRefusalText = (reason: string): string =>
  REFUSALS.get(reason) ?? 'That didn’t work. Try again.';

/** About devices that the person removed but that can still read the secret chats. */
export const secretNotRemovedText = (devices: readonly SecretDeviceInfo[]): string =>
  `${devices.map(quoted).join(', ')} could not be removed from your secret chats and can still read them. Try again from here or from another of your devices.`;

const UNANSWERED = REFUSALS.get('unanswered')!;

/** Texts by a pattern in the error's message; the first match counts. */
const HOST_ERRORS: readonly (readonly [RegExp, string])[] = [
  [
    /displaced/,
    'This device set its key aside after a change it couldn’t check. Approve it again from another device, or remove secret chats from it first.',
  ],
  [/remembered login|another login|not this login/, ''],
  [
    /not an approval code|approval QR/,
    'That isn’t a valid approval code for your account. Check it on the new device and try again.',
  ],
  [/run timed out|no run/, 'That approval ran out of time. Start it again.'],
  [/screen share live/, 'Stop sharing your screen first, then try again — or use a code instead.'],
  [
    /keystore|SecureStore/i,
    'This phone’s secure storage can’t be read right now. Unlock the phone and try again.',
  ],
  // Ordinary waiting, which must not read as if the keys were lost.
  [/a change is pending/, UNANSWERED],
  [/a reset or setup from this device is still pending/, 'A request to start fresh is already waiting.'],
  [/keys disowned/, REFUSALS.get('disowned')!],
  [/already certified/, 'This phone can now read your secret chats.'],
  [/secret chats unavailable/, 'Secret chats aren’t available right now.'],
];

export const secretHostErrorText = (message: string): string =>
  HOST_ERRORS.find(([pattern]) => pattern.test(message))?.[1] ??
  'Secret chats can’t open their keys on this device right now.';

/**
 * Used after a device was lost and after a fresh start from an approved device: the old keys vouched for the new ones
 * either way.
 */
export const SECRET_KEYS_CHANGED = 'The keys of your secret chats were changed on one of your devices.';

/** Undefined for events of the account's own roster, which the settings page words itself. */
export function secretNoticeText(
  notice: SecretNotice['notice'],
  isThisDevice: (sdId: string | undefined) => boolean,
): string | undefined {
  if ('event' in notice) return undefined;
  const { kind, label, sdId, how } = notice;
  const here = isThisDevice(sdId);
  switch (kind) {
    case 'identity-created':
      return `Secret chats were set up on ${label}. If that wasn’t you, change your password.`;
    case 'device-added':
      return here
        ? 'This device can now read your secret chats.'
        : `${label} can now read your secret chats. If you didn’t approve it, remove it and start fresh.`;
    case 'device-removed':
      return here
        ? 'This device was removed from your secret chats.'
        : 'A device was removed from your secret chats.';
    case 'reset-landed':
      return how === 'linked' ? SECRET_KEYS_CHANGED : 'Your secret chats were started fresh.';
    case 'seal-requested':
      return here
        ? 'Asked your other devices for your new keys.'
        : 'One of your devices is waiting for your new keys.';
    case 'restored':
      return here
        ? 'Your secret chats were restored on this device.'
        : `Secret chats were restored on ${label} with your recovery key. Not you? Check your devices.`;
    default:
      return NOTICES.get(kind);
  }
}

const NOTICES = new Map(
  Object.entries({
    'reset-requested': 'Someone asked to start your secret chats fresh. If that wasn’t you, stop it.',
    'reset-cancelled': 'The request to start your secret chats fresh was cancelled.',
    'recovery-added':
      'A recovery key was added to your secret chats. If that wasn’t you, check your devices.',
    'recovery-removed': 'The recovery key of your secret chats was removed.',
    'hk-bundle': 'Your secret chat history was updated.',
    'hk-retained': 'Your secret chat history was updated.',
    'keys-changed': 'Your private-chat keys were changed on another device.',
  }),
);
