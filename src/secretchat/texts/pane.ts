// The texts of the settings page of the secret chats.
import type { RosterEvent } from '../../e2e/roster/rosterTypes';
import { SECRET_CHATS_PATH, SECRET_KEYS_CHANGED } from './dialogs';
import { secretResetWhen } from './resets';

const SELF_EVENTS = new Map<string, string>(
  Object.entries({
    added: 'A device was added to your secret chats.',
    removed: 'A device was removed from your secret chats.',
    reset: 'Your secret chats were started fresh.',
    tampered:
      'The server showed this device a list of your devices that doesn’t add up. Nothing was trusted from it.',
  }),
);

const thisDevice = 'This phone';

export const secretPaneText = {
  intro:
    'Choose the devices that may read your secret chats. If someone adds a device without you, your other devices will warn you. The server still sees who you talk to and when.',
  thisDevice: {
    notApprovedHint:
      'Not approved yet. Show a code here, then approve it from a device that already has your secret chats.',
    certifiedHint:
      'Approved: it can read your secret chats. When you approve a new device, it asks you to check these numbers:',
    label: `${thisDevice}`,
    leave: 'Remove this phone…',
    showCode: 'Show a code',
    noneHint:
      'Secret chats aren’t set up on your account yet. Set them up here, and this phone becomes the first device that can read them.',
    checking: 'Checking your account…',
    redHint: `${thisDevice} was shown a list of your devices that doesn’t add up, so it stopped trusting it. If your other devices still work, approve it again from one of them. If none does, start fresh below — from this phone it takes effect at once.`,
    displacedHint: `${thisDevice} was shown a change to your devices that it couldn’t check, so it set its key aside in case the change was false. Approve it again from one of your other devices. If none of them still works, remove secret chats from this phone, then start fresh.`,
    removeDisplaced: 'Remove secret chats from this phone…',
    redUnlistedHint: `${thisDevice} was shown a list of your devices that doesn’t add up, and your account no longer lists it. Approve it again from one of your other devices.`,
    setUp: 'Set up',
  },
  result: {
    removed: (label: string, lost: boolean) =>
      lost
        ? `${label} was removed. Because it was lost or stolen, start fresh below too — it may have copied your secret chats while it had them.`
        : `${label} was removed.`,
    startFresh: (landsAt?: number) =>
      landsAt
        ? `Requested. ${secretResetWhen(landsAt)} unless one of your devices stops it.`
        : 'Started fresh. Approve your other devices again from here.',
    setUp: `${thisDevice} can now read your secret chats.`,
    left: `${thisDevice} was removed from your secret chats.`,
    leftUnpublished: `${thisDevice}’s secret-chats keys were deleted, but it couldn’t be taken off your devices. Remove it from another of your devices.`,
    vetoed: 'Cancelled. Change your password if you didn’t ask for it.',
    vetoFailed: 'Couldn’t stop it from here. Try again, or stop it from another of your devices.',
  },
  selfEvent: (event: RosterEvent) =>
    event.kind === 'reset' && event.linked
      ? SECRET_KEYS_CHANGED
      : (SELF_EVENTS.get(event.kind) ?? 'Your secret-chats devices changed.'),
  devices: {
    askTitle: (label: string) => `Remove ${label}?`,
    title: 'Devices that can read secret chats',
    sectionHint: 'Only these can read your secret chats. Signing in is not enough on its own.',
    label: 'Approved devices',
    hint: 'Remove one you no longer use. If it was lost or stolen, start fresh afterwards too.',
    hintV2:
      'Remove one you no longer use. If it was lost or stolen, say so: your keys change and your history stays on your other devices.',
    loading: 'Loading your devices…',
    online: 'Online now',
    offline: 'Not connected',
    thisDevice: 'This device',
    remove: 'Remove',
    lost: 'It was lost or stolen',
    justRemove: 'Just remove it',
    askBody: 'Was it lost or stolen? Then start fresh afterwards too.',
    askBodyV2: 'Was it lost or stolen? Then your keys change, and your history stays on your other devices.',
  },
  approve: {
    hint: 'On the new device, open Secret chats and show a code, then scan or type it. You compare numbers before anything is sent.',
    title: 'Approve a new device',
    label: 'Approval code',
    scan: 'Scan its code',
    type: 'Type its code',
    approve: 'Approve',
    placeholder: 'XXXX-XXXX-XXXX-XXXX',
    noCode: 'That isn’t a valid approval code. Check it on the new device and try again.',
    scanTitle: 'Scan the new device’s code',
    scanHint: 'New device → Secret chats → Show a code',
    scanWhy: 'Rozerivu uses the camera only to read the approval code on your other device.',
    scanBack: 'Back',
  },
  reset: {
    pendingLabel: (mine: boolean) => (mine ? 'Your request to start fresh' : 'Someone asked to start fresh'),
    pendingHint: (mine: boolean, landsAt: number, now = Date.now()) =>
      mine
        ? `${secretResetWhen(landsAt, now)}. Your other devices can still stop it.`
        : `${secretResetWhen(landsAt, now)}. If you didn’t ask for it, stop it now and change your password.`,
    stoppedTitle: 'The request to start fresh was stopped',
    stoppedDetail:
      'Your devices keep your secret chats. If one of them was lost or stolen, remove it now: it can still read new secret messages. If you didn’t ask to start fresh, change your password.',
    stopAnyway: `${thisDevice} still has your secret chats and would lose them, so stop it even if you asked for it yourself.`,
    hint: (hasIdentity: boolean, takesEffectAtOnce: boolean, changesKeys = false) => {
      if (!hasIdentity) {
        return 'Nothing to start fresh yet — secret chats aren’t set up on your account.';
      }
      if (!takesEffectAtOnce) {
        return 'Use this only if you have no device left that can read your secret chats. It waits 3 days, and any device that still has them can stop it.';
      }
      return changesKeys
        ? 'If a device was lost or stolen, say so above instead. After a fresh start, every other device must be approved again, and your contacts see that your safety number changed.'
        : 'Use this if a device was lost or stolen. Every other device must be approved again, and your contacts see that your safety number changed.';
    },
    title: 'Start fresh',
    cancelIt: 'Stop this reset',
    cancelling: 'Stopping…',
    label: 'Start your secret chats fresh',
    start: 'Start fresh',
    startAsk: 'Start fresh…',
    keysFirst:
      'Say so before you start fresh. If it was you, what you have written since then can still be read afterwards.',
    displacedHint:
      'Not from this phone yet: it set its key aside after a change it couldn’t check. Approve it again from another device, or remove secret chats from it first.',
  },
  run: {
    ownNumbers: `${thisDevice}’s numbers:`,
    approverNumbers: 'The approving device’s numbers:',
    approverOwn: `${thisDevice}’s numbers (the new device asks you to check them):`,
    cancel: 'Cancel',
    scanAgain: 'Scan again',
    scanAgainHint: 'Show a new code on the new device first (on a computer: “Finish on your phone”).',
    close: 'Close',
    done: 'Done',
    starting: 'Reading the code…',
    notNow: 'Not now',
    laterHint: `You can scan it later too: ${SECRET_CHATS_PATH} › Approve a new device.`,
  },
  recent: {
    title: 'Recent',
    label: 'What changed',
    hint: 'Changes to your secret-chats devices, newest first.',
    ownReset: 'You asked to start your secret chats fresh.',
  },
};
