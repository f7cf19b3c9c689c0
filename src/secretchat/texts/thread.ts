// The texts of a secret thread.
import type { RowWarning, SecretRowView } from '../messages/messageState';
import type { SecretSendBlock } from '../messages/sealing';
import { SECRET_CHATS_PATH, type SecretDeviceWord } from './dialogs';

const LIMITS_TAIL =
  'Rozerivu still sees who you talk to and when, how long messages are, reactions, and when you read or type.';

const WARNINGS: Readonly<Record<RowWarning, string>> = {
  audience: 'Sent to a device that isn’t on either of your lists of devices.',
  skew: 'Its time and the server’s differ by more than 10 minutes.',
  equivocation: 'Two different versions of this message were seen.',
  'removed-device': 'Sent from a device that has since been removed from their list.',
  'split-view': 'This message names a list of devices that doesn’t match the one this device was shown.',
  downgrade: 'Sent in an older format than both of your devices use.',
};

const rows = new Map<string, string>(
  Object.entries({
    opening: 'Opening…',
    stale: 'Checking who sent this…',
    earlier: 'Sent before their safety number changed — this device can’t check it.',
    pending: 'Review their new safety number to read this.',
    untrusted: 'Their list of devices didn’t add up — this message isn’t shown.',
    forgotten: 'This device can’t check this message any more.',
    'not-for-device': 'Not sent to this phone — it may be from before this phone was approved.',
    'no-key': 'This phone couldn’t open this message.',
  }),
);

/** For the person's own messages that are not shown: there, it is their own keys that changed. */
const ownRows = new Map<string, string>(
  Object.entries({
    earlier: 'Sent before your keys changed — this device can’t check it.',
    untrusted: 'Your list of devices didn’t add up — this message isn’t shown.',
  }),
);

const blocks = (name: string) =>
  new Map<string, string>(
    Object.entries({
      'not-certified': `Set up secret chats on this phone first (${SECRET_CHATS_PATH}).`,
      disowned: 'You said your keys were not changed by you, so this phone sends nothing under them.',
      'not-enabled': 'Secret chats aren’t available right now.',
      'not-claimed': 'Connecting…',
      'no-peer-identity': `${name} hasn’t set up secret chats yet — they need the current app on a device that can keep keys.`,
      'peer-changed': `${name}’s safety number changed. Review it before you send.`,
      'peer-tampered': `${name}’s list of devices didn’t add up, so sending is blocked. Compare safety numbers in person to fix it.`,
      'peer-loading': `Checking ${name}’s devices…`,
    }),
  );

export const secretThreadText = {
  place: (name: string) => `the secret chat with ${name}`,
  title: (name: string) => `Secret chat with ${name}`,
  vouchedChangeLine: (name: string) =>
    `${name}’s keys changed. Their previous keys vouched for the new ones. Compare safety numbers again to verify.`,
  forwardedFrom: (name: string) => `Forwarded from ${name}`,
  notice: (name: string) => `${name} · Secret message`,
  olderNote: (word: SecretDeviceWord = 'phone') =>
    `Messages from before this ${word} was approved are on your other devices.`,
  marker: 'Secret chat',
  vouchedCompare: 'Compare numbers…',
  start: 'Start a secret chat',
  open: 'Open the secret chat',
  composerPlaceholder: 'Secret message',
  replyEarlier: 'An earlier message',
  replyMissing: 'Original message isn’t on this device',
  forwardedTip: 'Where it came from is what the sender says — nobody checked it.',
  sendFailed: 'Couldn’t send this secret message.',
  editFailed: 'Couldn’t save this edit.',
  limits: {
    title: 'About secret chats',
    body: [
      'Secret chats are end-to-end encrypted: only your devices and theirs can read them. Rozerivu’s server stores and delivers them but can’t read the text.',
      'It can still see who you talk to and when, how long messages are, reactions, and when you read or type.',
      'If someone tried to add a device to either account, your app would warn you. Compare safety numbers in person or on a call to be sure nobody was in the middle from the start, and again if one ever changes.',
      'A device that you approve can read your earlier secret messages, too. Anyone who can use one of your unlocked devices can read the secret chats on it. Pictures and files can’t be sent here yet. Calls started here are ordinary calls. Bots can’t join a secret chat.',
      'If either of you reports the chat, the messages the reporter chooses to include are shown to the admin.',
      'The app itself comes from Rozerivu’s server, so it can only be as trustworthy as that server.',
    ],
    ok: 'Got it',
    more: 'More',
    dismiss: 'Dismiss',
    line: (name: string) => `Only you and ${name} can read messages here. ${LIMITS_TAIL}`,
    lineNotSetUp: (name: string) =>
      `Once this phone is set up, only your devices and ${name}’s can read messages here. ${LIMITS_TAIL}`,
  },
  setup: {
    checking: 'Checking your account…',
    settingUp: 'Setting up secret chats on this phone…',
    setUpTitle: 'Set up secret chats on this phone',
    approveTitle: 'Approve this phone first',
    displacedTitle: 'This phone set its key aside',
    noDeviceLeft: 'No device left that can read your secret chats?',
  },
  /** Why nothing can be sent now. */
  block: (reason: SecretSendBlock, name: string): string | undefined => blocks(name).get(reason),
  /** Shown in place of a message that can't be read. */
  row: (state: SecretRowView['state'], isOwn = false): string =>
    (isOwn ? ownRows.get(state) : undefined) ??
    rows.get(state) ??
    'Signature check failed — this message may have been tampered with.',
  warning: WARNINGS,
  forwarding: {
    theyAllow: (name: string) => `${name} allows forwarding out.`,
    theyDont: (name: string) => `${name} doesn’t allow forwarding out.`,
    line: (name: string, allowed: boolean) =>
      allowed
        ? `${name} allowed forwarding out of this chat.`
        : `${name} stopped allowing forwarding out of this chat.`,
    label: 'Allow forwarding out',
    hint: 'Messages can be forwarded out of this chat only while you both allow it. Copying text still works either way.',
    confirmTitle: 'Forward out of a secret chat?',
    confirmBody: 'This makes a copy that is not secret.',
    confirmOk: 'Forward',
  },
  unavailable: {
    attachments: 'Pictures and files can’t be sent in a secret chat yet.',
    long: 'Secret messages are limited to 2,000 characters for now.',
  },
};
