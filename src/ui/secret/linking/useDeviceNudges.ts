// News of the account's devices: those that wait to be let in, and those that another device let in. In the
// background the system tells of them.
import { useEffect, useRef, useState } from 'react';
import { cancelSecretNudge, displaySecretNudge } from '../../../account/notices/notifications';
import { systemClock } from '../../../platform/clock';
import type { SecretWaitingDevice } from '../../../secretchat/sync/syncState';
import { platformWord, secretRefusalText } from '../../../secretchat/texts/dialogs';
import { secretPaneText } from '../../../secretchat/texts/pane';
import type { AddedDevice } from '../../../secretchat/vault/types';
import { useIsForeground } from '../../../state/hooks/useIsForeground';
import { railTimeLabel } from '../../../vocabulary/dates/timeLabels';
import { showAlert } from '../../overlays/alert';
import { ask } from '../questions';
import type { SecretIdentity } from '../types';
import { noteWaiting, type ToldWaiting, waitingHint } from './approvalSheets';

const { result } = secretPaneText('phone');

/** The waiting device that this screen tells of. It leaves the list when its time is up. */
export function useWaitingDevices({ state, controller }: SecretIdentity): SecretWaitingDevice | null {
  const { waiting } = state;
  const foreground = useIsForeground();
  const [told] = useState<ToldWaiting>(() => new Map());
  const hint = waitingHint(waiting, foreground, systemClock.now());

  useEffect(() => {
    for (const session of told.keys()) {
      if (!waiting.some(({ fromSession }) => fromSession === session)) told.delete(session);
    }
    if (foreground) return;
    const now = systemClock.now();
    for (const device of waiting) {
      if (device.expiresAt <= now || !noteWaiting(told, device, now)) continue;
      void displaySecretNudge(
        `A new ${platformWord(device.platform)} is waiting`,
        'Tap to scan its code and add it to your secret chats.',
      );
    }
  }, [waiting, foreground, told]);

  useEffect(() => {
    if (!hint) return;
    const now = systemClock.now();
    noteWaiting(told, hint, now);
    void cancelSecretNudge();
    const end = () => controller.dismissWaiting(hint.fromSession);
    return systemClock.setTimer(Math.max(0, hint.expiresAt - now), end);
  }, [hint, told, controller]);
  return hint;
}

const TITLE = 'A new device was added';
const bodyOf = ({ label, platform, addedAt }: AddedDevice): string =>
  `${label} (${platformWord(platform)}) can now read your secret chats — added ${railTimeLabel(addedAt, systemClock.now())}. Was this you?`;

/** `onSettled`: the next one may be asked about. */
async function askAboutAdded(
  device: AddedDevice,
  controller: SecretIdentity['controller'],
  onSettled: () => void,
): Promise<void> {
  const { sdId, label } = device;
  const answer = await ask(TITLE, bodyOf(device), [
    { text: 'Later', style: 'cancel', answer: 'later' },
    { text: 'Yes, it was me', answer: 'mine' },
    { text: 'No, remove it', style: 'destructive', answer: 'remove' },
  ]);
  const outcome = answer === 'remove' && (await controller.removeDevice(sdId).catch(() => 'unanswered'));
  onSettled();
  if (answer === 'mine' || outcome === 'ok') void controller.answerAdded(sdId).catch(() => {});
  if (outcome) showAlert(outcome === 'ok' ? result.removed(label, true) : secretRefusalText(outcome));
}

/** Asks about one device after the other, while nothing else of the secret chats is `covered` by it. */
export function useAddedDevices({ state, controller }: SecretIdentity, covered: boolean): void {
  const { added } = state;
  const foreground = useIsForeground();
  const told = useRef(new Set<string>());
  const asking = useRef(false);
  useEffect(() => {
    if (!foreground) {
      for (const device of added) {
        if (told.current.has(device.sdId)) continue;
        told.current.add(device.sdId);
        void displaySecretNudge(TITLE, bodyOf(device));
      }
      return;
    }
    const [device] = added;
    if (!device || covered || asking.current) return;
    asking.current = true;
    told.current.delete(device.sdId);
    void cancelSecretNudge();
    void askAboutAdded(device, controller, () => {
      asking.current = false;
    });
  }, [added, foreground, covered, controller]);
}
