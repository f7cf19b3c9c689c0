// Texts about a run, for all screens that show one.
import {
  type ApproverRun,
  certifiedView,
  isRunLive,
  type NewcomerRun,
  type SecretRun,
  type SecretSyncState,
} from '../../../secretchat/sync/syncState';
import { SECRET_CHATS_PATH } from '../../../secretchat/texts/dialogs';
import type { ListedSecretDevice } from '../../../secretchat/vault/types';

interface Words {
  readonly title: string;
  readonly detail?: string;
  readonly tone?: 'ok' | 'warn' | 'error';
}

export interface RunText extends Words {
  /** The run is still going on, and can time out or be cancelled. */
  readonly live: boolean;
}

const FAILURES = new Map([
  ['timed-out', 'It took longer than a minute, so it stopped. Start again.'],
  ['reconnected', 'The connection dropped, so it stopped. Start again.'],
  ['aborted', 'The other device cancelled it. Start again.'],
  ['not-confirmed', 'It wasn’t confirmed here, so nothing changed. Start again.'],
  ['not-listed', 'The approval never finished, so this device gave the key back. Approve it again.'],
  ['unanswered', 'No answer from the server — check your connection.'],
]);

const KEYS_WENT_OUT =
  'The new device received your secret chats but couldn’t be added to your devices. Finish on it, or remove it and start again.';

export const isUnlisted = ({ reason = '' }: SecretRun): boolean => reason.startsWith('unlisted:');

function failureOf(run: SecretRun): string {
  if (isUnlisted(run)) return KEYS_WENT_OUT;
  const { reason = '' } = run;
  if (reason === 'timed-out' && run.role === 'approver' && run.unanswered) {
    return 'No device answered to that code. Check it on the new device’s screen, and start again.';
  }
  return FAILURES.get(reason) ?? 'It didn’t finish. Start again.';
}

const failed = (run: SecretRun): Words => ({
  title: 'Approval stopped',
  detail: failureOf(run),
  tone: 'error',
});

const NEWCOMER: Readonly<Record<NewcomerRun['phase'], (run: NewcomerRun) => Words>> = {
  showing: () => ({
    title: 'Waiting for approval',
    detail:
      'On a device that already has your secret chats, open Secret chats › Approve a new device and enter this code (or scan it). The code works for a minute.',
  }),
  answered: () => ({ title: 'Answering the approving device…' }),
  listing: () => ({ title: 'Approved — finishing up…', tone: 'ok' }),
  approved: () => ({ title: 'This device can now read your secret chats.', tone: 'ok' }),
  failed,
};

const REFUSALS = new Map([
  ['full', 'You have the most devices secret chats allow (16). Remove one first.'],
  [
    'known',
    'That device was part of your secret chats before. On it, sign out of secret chats and set it up again.',
  ],
]);

function waiting({ pair, redeemed, unanswered }: ApproverRun): Words {
  if (unanswered) {
    return {
      title: 'No device answers to this code',
      detail:
        'Compare it with the code on the new device’s screen now. If it differs, cancel and type it again.',
      tone: 'warn',
    };
  }
  if (!pair) {
    return {
      title: 'Waiting for the new device…',
      detail: 'Keep its code on its screen. This works for a minute.',
    };
  }
  return redeemed
    ? { title: 'Your phone answered — finishing…' }
    : {
        title: 'Waiting for your other phone…',
        detail: `On it, signed in to Rozerivu, go to ${SECRET_CHATS_PATH} › Scan to pair and scan this code. It works for a minute.`,
      };
}

const APPROVER: Readonly<Record<ApproverRun['phase'], (run: ApproverRun) => Words>> = {
  waiting,
  'waiting-session': () => ({ title: 'Waiting for the phone to finish signing in…' }),
  asking: () => ({
    title: 'Check the numbers',
    detail: 'Compare the numbers in the dialog with the new device’s screen before you approve.',
  }),
  sending: () => ({ title: 'Sending your secret chats to the new device…' }),
  publishing: () => ({ title: 'Adding it to your devices…' }),
  done: ({ conflict }) => ({
    title: 'Approved. It can now read your secret chats.',
    ...(conflict
      ? {
          detail:
            'Another device also tried this code. If you see a device you don’t know in your devices, remove it.',
          tone: 'warn',
        }
      : { tone: 'ok' }),
  }),
  declined: () => ({ title: 'Not approved.' }),
  compromised: ({ reason }) => ({
    title: 'Stopped — another device used this code',
    detail:
      reason === 'pair-conflict'
        ? 'Someone else saw the code (a photo, a screen share). Nothing was sent. Show a new code and scan it in private.'
        : 'Someone else saw the code (a photo, a screen share). Nothing was sent. Show a new code on the new device and try again in private.',
    tone: 'error',
  }),
  refused: ({ reason = '' }) => ({
    title: 'This device can’t be added',
    detail: REFUSALS.get(reason) ?? 'That device’s keys are already in use by another of your devices.',
    tone: 'error',
  }),
  failed,
};

export const secretRunText = (run: SecretRun): RunText => ({
  ...(run.role === 'newcomer' ? NEWCOMER[run.phase](run) : APPROVER[run.phase](run)),
  live: isRunLive(run),
});

/** The run that adds this device to the account. After an approved run, null once the device has been removed again. */
export const joiningRun = ({ run, vault }: SecretSyncState): NewcomerRun | null =>
  run?.role === 'newcomer' && (run.phase !== 'approved' || certifiedView(vault)) ? run : null;

/** The screen shows a valid code, so that anybody who sees it could take part in the run. */
export const showsCapability = (run: SecretRun | null): boolean =>
  run !== null &&
  (run.role === 'newcomer' ? run.phase === 'showing' : run.phase === 'waiting' && run.pairQr !== undefined);

export interface VerifiedDevice extends ListedSecretDevice {
  readonly online: boolean;
}

/** The devices on the account's roster, which can read the secret chats. */
export const verifiedDevices = ({ vault, status, claimed }: SecretSyncState): VerifiedDevice[] => {
  const own = certifiedView(vault);
  // For this device, its claim is more recent than the list from the server.
  const isOnline = (id: string) =>
    id === own?.sdId ? claimed : status?.devices.some(({ sdId, online }) => sdId === id && online) === true;
  return (own?.devices ?? []).map((device) => ({ ...device, online: isOnline(device.sdId) }));
};

export type DeviceSetupStep = 'setting-up' | 'checking' | 'approve' | 'set-up' | 'displaced';

/** What this device needs before it can read secret chats; null when it can. */
export function secretDeviceStep({ vault, settingUp, status }: SecretSyncState): DeviceSetupStep | null {
  if (vault?.kind === 'certified') return null;
  if (settingUp) return 'setting-up';
  if (!status) return 'checking';
  if (status.hasIdentity) return 'approve';
  return vault?.kind === 'device' && vault.displaced ? 'displaced' : 'set-up';
}
