// The texts of keeping the secret chats: recovery key, further phones, lost devices, and what to look into.
import type { SecretAlertKind, SecretNudge } from '../vault/types';
import { SECRET_CHATS_PATH } from './dialogs';

interface SecretAlertText {
  readonly text: string;
  readonly yes?: string;
  readonly no?: string;
  readonly ok?: string;
}

const ALERTS = new Map<SecretAlertKind, SecretAlertText>([
  [
    'keys-changed',
    {
      text: 'Your keys were changed on another device. Was this you?',
      yes: 'Yes, this was me',
      no: 'No, this wasn’t me',
    },
  ],
  [
    'failed-seal',
    {
      text: 'Another device sent this device keys that do not open. Its history may not be readable here.',
      ok: 'OK',
    },
  ],
  [
    'publisher-bundle',
    { text: 'A device that changed your keys did not pass on your earlier history.', ok: 'OK' },
  ],
  [
    'evicted',
    { text: 'Some earlier history was cleared from the server before this device saved it.', ok: 'OK' },
  ],
  [
    'shown-other-list',
    { text: 'A friend was shown a different list of your devices than this one sees.', ok: 'OK' },
  ],
  [
    'peer-on-old-keys',
    { text: 'A friend is still writing to your old keys after you changed them.', ok: 'OK' },
  ],
  ['unknown-own-aik', { text: 'A friend wrote to keys of yours this device never had.', ok: 'OK' }],
  [
    'own-head-differs',
    { text: 'Another of your devices signed a list of your devices this one does not have.', ok: 'OK' },
  ],
]);

const SOMETHING_ELSE: SecretAlertText = { text: 'Something about your secret chats needs a look.', ok: 'OK' };

interface SecretNudgeText {
  readonly title: string;
  readonly body: string;
  readonly save: string;
  readonly add?: string;
}

export const recoveryNudgeText: Readonly<Record<SecretNudge, SecretNudgeText>> = {
  single: {
    title: 'Only this device can read your secret chats',
    body: 'If you lose it, they are gone. Add a second device, or save a recovery key.',
    add: 'Add a second device',
    save: 'Save a recovery key',
  },
  dropped: {
    title: 'Your recovery key no longer works',
    body: 'Make a new one, so you can still restore your secret chats if you lose your devices.',
    save: 'Make a new recovery key',
  },
};

/** Shown while the person can still correct the key in place. */
export const SECRET_RESTORE_CODE_ERROR = {
  chars: 'That is not a recovery key — it has letters a recovery key never uses.',
  length: 'That recovery key is too short or too long. Check it and try again.',
  checksum: 'That recovery key has a typo. Check it and try again.',
};

const codes = new Map<string, string>(
  Object.entries({
    cancelled: '',
    state: 'This phone can’t restore right now.',
    chars: 'That is not a recovery key.',
    length: 'That recovery key is too short or too long.',
    checksum: 'That recovery key has a typo.',
    attempts: 'That recovery key was refused too many times. Check it and try again.',
  }),
);

export const secretHistoryText = {
  section: 'History and recovery',
  sectionHint:
    'Keep your secret chat history readable on every device you add — and get it back if you lose them all.',
  recovery: {
    label: 'Recovery key',
    hint: 'With your password, a recovery key restores your secret chats on a new device if you lose every one you have. Only you have it.',
    save: 'Save a recovery key',
    replace: 'Make a new recovery key',
    remove: 'I lost my recovery key',
    shown:
      'Your recovery key is in the window that just opened (it has a Copy button). Write it down or save it in a password manager, then come back here.',
    pending:
      'That key isn’t confirmed yet — the server did not answer. Check again in a moment; if it never shows as saved, make a new one.',
    sheetTitle: 'Your recovery key',
    sheetBody:
      'Write it down, or keep it in a password manager, then tap “I saved it” — the key works only after that. With your password it restores your secret chats if you lose every device; anyone who has both can read them. It is shown only once.',
    qrLabel: 'Your recovery key as a QR code',
    copy: 'Copy',
    copied: 'Copied — cleared in a minute (clipboard history may keep it).',
    saved: 'I saved it',
    cancel: 'Cancel',
    resultSaved: 'Your recovery key is saved.',
    resultNotSaved: 'That key was not saved — it will not work. Make a new one.',
    resultRemoved: 'Your recovery key no longer works. Make a new one whenever you like.',
  },
  pair: {
    label: 'Add another phone',
    hint: 'For a phone already signed in to Rozerivu: it scans a code from this phone.',
    button: 'Add another phone',
    waiting: 'With the other phone, scan the code on this screen.',
  },
  scanPair: {
    label: 'Scan to pair',
    hint: `Already have secret chats on another device? On it, choose “Add another phone” (${SECRET_CHATS_PATH}) and scan the code it shows.`,
    title: 'Scan the pair code',
    scanHint: `${SECRET_CHATS_PATH} › Add another phone`,
    why: 'Rozerivu uses the camera only to read the pair code on your other device.',
    back: 'Back',
    started: 'Paired — finish on your other device.',
    refused: new Map<string, string>(
      Object.entries({
        'not-this-account': 'That code is for another account. Scan one from a device signed in as you.',
        used: 'This code was already used by another device.',
        expired: 'That code has ended. Show a new one on your other device and scan it again.',
        'own-session': 'That code is this phone’s own. Scan it with another phone.',
        disabled: 'Pairing isn’t available right now.',
        unanswered: 'The server did not answer. Try again.',
        busy: 'Finish or cancel what this phone is doing first, then scan again.',
      }),
    ),
  },
  lost: {
    label: 'Lost or stolen device',
    hint: 'Removes it and changes your keys, so it can read nothing new. Your other devices keep your history; your friends see a note that your keys changed.',
    button: 'A device was lost or stolen…',
    pick: 'Which devices are lost or stolen?',
    go: 'Remove and change keys',
    cancel: 'Cancel',
    result: 'Done — your keys changed. The removed devices can read nothing new.',
  },
  restore: {
    sheet: {
      title: 'Restore with your recovery key',
      body: 'Type the recovery key you saved, or scan its code. Your secret chats come back on this phone.',
      label: 'Recovery key',
      ok: 'Restore',
      scan: 'Scan its code',
      scanHint: 'The code shown when you saved your recovery key',
      scanWhy: 'Rozerivu uses the camera only to read your recovery key’s code.',
      back: 'Back',
    },
    removeOthers: {
      message: 'Remove your other devices?',
      detail:
        'Remove them if you no longer have them — they are presumed lost. Keep them only if they are still yours.',
      remove: 'Remove them',
      keep: 'Keep them',
      notUsed: (labels: readonly string[]) =>
        `Not used since your recovery key was last updated: ${labels.join(', ')}. If that is not what you expect, remove them.`,
    },
    label: 'Restore with recovery key',
    hint: 'Lost every other device? Your recovery key brings your secret chats back on this phone.',
    button: 'Restore with recovery key',
    blob: 'No recovery key works for this account, or that key is not the one saved.',
    result: (stale: boolean) =>
      stale
        ? 'Your secret chats are restored. Messages sent after you saved your recovery key could not come back.'
        : 'Your secret chats are restored.',
    code: codes,
    walk: new Map<string, string>(
      Object.entries({
        rollback:
          'The server sent an older copy of your secret chats than your recovery key knows. Nothing was changed.',
        'out-of-date': 'This recovery key is out of date — your keys changed after it was saved.',
        replaced: 'This recovery key was replaced or removed.',
        unanswered: 'The server did not answer. Try again.',
      }),
    ),
  },
  nudge: { dismiss: 'Not now' },
  disowned: {
    title: 'You said your keys were not changed by you',
    body: 'This device sends nothing under those keys. To take your secret chats back, reset your password and ask the Rozerivu admin to clear them.',
    undo: 'I said No by mistake',
  },
  alert: (kind: SecretAlertKind): SecretAlertText => ALERTS.get(kind) ?? SOMETHING_ELSE,
};
