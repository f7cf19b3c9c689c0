// Tells the person of devices that wait for approval, and of those that another device approved. While the app is in
// the background, this takes a system notification.
import { useEffect, useRef, useState } from 'react';
import { cancelSecretNudge, displaySecretNudge } from '../../../account/notifications/notificationDisplay';
import { systemClock } from '../../../platform/clock';
import type { SecretWaitingDevice } from '../../../secretchat/sync/syncState';
import { secretAddedAlertText, secretWaitingText } from '../../../secretchat/texts/contacts';
import { secretRefusalText } from '../../../secretchat/texts/dialogs';
import type { AddedDevice } from '../../../secretchat/vault/types';
import { useIsForeground } from '../../../state/hooks/useIsForeground';
import { useStore } from '../../../state/hooks/useStore';
import { callInFront } from '../../../state/stores/callInFront';
import { showAlert } from '../../overlays/alert';
import { shutOut } from '../outcomes';
import { ask } from '../questions';
import type { SecretIdentity } from '../types';
import { noteWaiting, type ToldWaiting, waitingHint } from './approvalSheets';

/** The waiting device to show, which is dropped when its request expires. */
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
      const { notifyTitle, notifyBody } = secretWaitingText(device);
      void displaySecretNudge(notifyTitle, notifyBody);
    }
  }, [waiting, foreground, told]);

  useEffect(() => {
    if (!hint) return;
    const now = systemClock.now();
    noteWaiting(told, hint, now);
    void cancelSecretNudge();
    const end = () => controller.others.dismissWaiting(hint.fromSession);
    return systemClock.setTimer(Math.max(0, hint.expiresAt - now), end);
  }, [hint, told, controller]);
  return hint;
}

/** Returns false if the person wants to answer later. */
async function askAboutAdded(
  device: AddedDevice,
  controller: SecretIdentity['controller'],
): Promise<boolean> {
  const { sdId } = device;
  const text = secretAddedAlertText(device, systemClock.now());
  const choices = [
    { text: text.later, style: 'cancel', answer: 'later' },
    { text: text.mine, answer: 'mine' },
    { text: text.remove, style: 'destructive', answer: 'remove' },
  ] as const;
  // The question is taken back once the device has been removed elsewhere.
  const isGone = () => !controller.get().added.some((one) => one.sdId === sdId);
  const answer = await ask(text.title, text.body, choices, {
    get: isGone,
    subscribe: controller.subscribe,
  });
  const unanswered = () => ({ outcome: 'unanswered', done: '' });
  const removal = answer === 'remove' && (await shutOut(controller, device).catch(unanswered));
  const isSettled = answer === 'mine' || (removal && ['ok', 'later'].includes(removal.outcome));
  if (isSettled) void controller.others.answerAdded(sdId).catch(() => {});
  if (removal) showAlert(removal.outcome === 'ok' ? removal.done : secretRefusalText(removal.outcome));
  // A question that was taken back was not put off, and may be asked again at once.
  return isSettled || answer === null;
}

/**
 * Asks about one added device after another. The questions wait while something else of the secret chats is open
 * (`covered`).
 */
export function useAddedDevices({ state, controller }: SecretIdentity, covered: boolean): void {
  const { added } = state;
  const foreground = useIsForeground();
  const isBeneathCall = useStore(callInFront);
  const told = useRef(new Set<string>());
  /** Devices about which the person wants to answer later: once a sheet closes, or the app comes to the foreground. */
  const putOff = useRef(new Set<string>());
  const [asking, setAsking] = useState(false);
  useEffect(() => {
    if (covered || !foreground) putOff.current.clear();
    if (!foreground) {
      for (const device of added) {
        if (told.current.has(device.sdId)) continue;
        told.current.add(device.sdId);
        const { title, body } = secretAddedAlertText(device, systemClock.now());
        void displaySecretNudge(title, body);
      }
      return;
    }
    const device = added.find(({ sdId }) => !putOff.current.has(sdId));
    if (!device || covered || isBeneathCall || asking) return;
    setAsking(true);
    told.current.delete(device.sdId);
    void cancelSecretNudge();
    void askAboutAdded(device, controller).then((isDone) => {
      if (!isDone) putOff.current.add(device.sdId);
      setAsking(false);
    });
  }, [added, foreground, covered, isBeneathCall, asking, controller]);
}
