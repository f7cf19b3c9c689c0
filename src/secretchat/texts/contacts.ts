// What the secret chats say of friends' identities and of the account's other devices.
import { railTimeLabel } from '../../vocabulary/dates/timeLabels';
import type { SecretContactView } from '../sync/syncState';
import { deviceWord, type NamedDevice, SECRET_NUMBER_PATH, secretRefusalText } from './dialogs';

interface SecretContactState extends Pick<SecretContactView, 'state' | 'reason'> {
  readonly verified?: boolean;
  /** The identity before this one vouched for it. */
  readonly vouched?: boolean;
  /** Whether the old identity vouched for the new one that waits to be accepted. */
  readonly linked?: boolean;
  /** The server showed two versions of the identity. */
  readonly forked?: boolean;
}

type ContactAction = 'verify' | 'unverify' | 'accept' | 'repin';

export interface SecretContactText {
  readonly label: string;
  readonly detail: string;
  readonly tone?: 'warn' | 'error';
  readonly actions?: readonly { readonly kind: ContactAction; readonly label: string }[];
}

const VERIFY = { kind: 'verify', label: 'Verify in person…' } as const;
export const SECRET_COMPARE_NEW = 'Compare new number…';

const plain = (detail: string): SecretContactText => ({ label: 'Safety number', detail });

const REFUSED = new Map([
  ['disabled', 'Secret chats are switched off on this server.'],
  ['rate-limited', 'Too many lookups for now — try again later.'],
  ['needs-update', 'Update Rozerivu to keep seeing their safety number.'],
]);

export function secretContactText(contact: SecretContactState): SecretContactText | undefined {
  const { state, verified, vouched, linked, forked, reason = '' } = contact;
  switch (state) {
    case 'loading':
      return plain('Checking…');
    case 'none':
      return plain('They haven’t set up secret chats yet.');
    case 'refused':
      return plain(REFUSED.get(reason) ?? 'Only friends can see each other’s safety numbers.');
    case 'ok':
      if (verified) {
        return {
          label: 'Safety number verified',
          detail: 'You compared safety numbers with them.',
          // Stays offered, as a friend with new keys needs this phone's code or number once more.
          actions: [VERIFY, { kind: 'unverify', label: 'Unverify' }],
        };
      }
      return {
        label: 'Safety number not verified',
        detail: vouched
          ? 'Their keys changed. Their previous keys vouched for the new ones. Compare safety numbers again to verify.'
          : 'Compare it with them in person, or on a call you trust.',
        actions: [VERIFY],
      };
    case 'changed':
      return {
        label: 'Safety number changed',
        detail:
          linked === false
            ? 'Their secret chats were started fresh, and their old identity did not vouch for it. Compare the new number before you trust it.'
            : 'They started their secret chats fresh from one of their devices. Compare the new number.',
        tone: 'warn',
        actions: [{ kind: 'accept', label: SECRET_COMPARE_NEW }],
      };
    case 'tampered':
      return {
        label: 'Safety number can’t be trusted',
        detail: forked
          ? 'The server showed two different versions of their identity. This can’t be trusted again from here. If this stays, ask them to start their secret chats fresh.'
          : 'The server sent their identity in a way an honest server can’t. Compare numbers with them in person, then trust them again.',
        tone: 'error',
        ...(!forked && { actions: [{ kind: 'repin', label: 'Trust again…' }] }),
      };
    default:
      return undefined;
  }
}

/** Why a friend isn't trusted again; nothing when the person changed their mind. */
export function secretRepinText(outcome: string, name: string): string | undefined {
  const ifItStays = `If this stays, ask ${name} to start their secret chats fresh.`;
  switch (outcome) {
    case 'ok':
    case 'declined':
      return undefined;
    case 'left-before':
      return `The server shows an identity that ${name} had given up, so it can’t be trusted again. ${ifItStays}`;
    case 'unsound':
      return `What the server shows of ${name}’s identity still doesn’t add up, so it can’t be trusted yet. ${ifItStays}`;
    default:
      return REFUSED.get(outcome) ?? secretRefusalText(outcome);
  }
}

/** `isNew`: the friend's keys have changed, and only a scan or comparison on this phone confirms the new ones. */
export const secretVerifyText = (name: string, isNew = false) => ({
  show: `Together with ${name}: scan the code on THEIR device${isNew ? '' : ', or let them scan yours'}. They find it at ${SECRET_NUMBER_PATH}. Never scan your own computer’s code — it would match too.`,
  title: isNew ? `Check ${name}’s new number` : `Verify ${name} in person`,
  yourCode: 'Your code for them',
  scan: 'Scan their code',
  scanHint: `On ${name}’s device: ${SECRET_NUMBER_PATH}`,
  scanWhy: 'Rozerivu uses the camera only to read the code on their screen.',
  compare: 'Compare numbers instead…',
  mismatch: `That code doesn’t match. Make sure it’s ${name}’s code, shown in Rozerivu on their own device, while you’re together. If it still doesn’t match, someone may be between you — don’t trust this chat.`,
  verified: `${name} is verified.`,
  unavailable: 'Nothing to compare yet: their identity changed or couldn’t be checked. Sort that out first.',
  close: 'Done',
});

export function secretWaitingText(device: NamedDevice) {
  const who = `A new ${deviceWord(device)}`;
  const labelPart = device.label ? ` (${device.label})` : '';
  const common = { title: `${who} is waiting to be added`, notifyTitle: `${who} is waiting` };
  return {
    ...common,
    body: `${who}${labelPart} wants to read your secret chats. Scan the code on its screen to add it — only if you are setting it up right now.`,
    action: 'Scan its code',
    notifyBody: 'Tap to scan its code and add it to your secret chats.',
  };
}

export const secretAddedAlertText = (
  device: Required<NamedDevice> & { readonly addedAt: number },
  now = Date.now(),
) => ({
  title: 'A new device was added',
  body: `${device.label} (${deviceWord(device)}) can now read your secret chats — added ${railTimeLabel(device.addedAt, now)}. Was this you?`,
  mine: 'Yes, it was me',
  remove: 'No, remove it',
  later: 'Later',
});
