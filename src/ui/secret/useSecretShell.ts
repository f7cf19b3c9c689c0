import { useEffect } from 'react';
import { takeSecretLink } from '../../secretchat/heldLink';
import type { SecretNotice } from '../../secretchat/sync/syncState';
import { secretNoticeText, secretNotRemovedText } from '../../secretchat/texts/dialogs';
import { secretHistoryText } from '../../secretchat/texts/history';
import { secretPaneText } from '../../secretchat/texts/pane';
import { useLatest } from '../../state/hooks/useLatest';
import { useStore } from '../../state/hooks/useStore';
import { callInFront } from '../../state/stores/callInFront';
import { showAlert } from '../overlays/alert';
import { losesByReset } from './outcomes';
import { ask, takeBackQuestions } from './questions';
import { confirmSecret, type FriendNames } from './secretConfirm';
import type { SecretIdentity } from './types';

const { recovery } = secretHistoryText;
const RECOVERY_FATE = { saved: recovery.resultSaved, 'not-saved': recovery.resultNotSaved };
/**
 * The alert counts as read only if this button is pressed. A tap beside it may have been meant for what was there
 * before.
 */
const OK = { text: 'OK', answer: true } as const;

const { reset: RESET, result: RESULT } = secretPaneText;

/**
 * The reset that the person was last asked about. Outside the component, which mounts more often than resets are
 * requested.
 */
const askedAbout = new WeakMap<SecretIdentity['controller'], string>();

interface AskedReset {
  readonly resetId: string;
  readonly landsAt: number;
}

/** The reset that is requested; null if the newest notice about resets says that none is any more. */
function requestedReset(notices: readonly SecretNotice[]): AskedReset | null {
  const newest = notices.find(({ notice }) => notice.kind.startsWith('reset-'))?.notice;
  if (newest?.kind !== 'reset-requested' || !('resetId' in newest)) return null;
  const { resetId, landsAt } = newest;
  return resetId === undefined || landsAt === undefined ? null : { resetId, landsAt };
}

async function askAboutReset({ state, controller }: SecretIdentity, reset: AskedReset): Promise<void> {
  const { vault } = state;
  const { resetId, landsAt } = reset;
  const canStop = vault?.kind === 'certified' || (vault?.kind === 'device' && vault.red === true);
  const request = secretNoticeText({ kind: 'reset-requested' }, () => false);
  const message = `${request}\n\n${RESET.pendingHint(false, landsAt)}`;
  askedAbout.set(controller, resetId);
  const stops = await ask<boolean>(
    RESET.pendingLabel(false),
    losesByReset(state) ? `${message}\n\n${RESET.stopAnyway}` : message,
    canStop
      ? [
          { text: 'Later', style: 'cancel', answer: false },
          { text: RESET.cancelIt, style: 'destructive', answer: true },
        ]
      : [{ text: 'OK', style: 'cancel', answer: false }],
    {
      get: () => controller.get().status?.pendingReset?.resetId !== resetId,
      subscribe: controller.subscribe,
    },
  );
  // The question was taken back unread, so it is asked again.
  if (stops === null) askedAbout.delete(controller);
  if (!stops) return;
  const stopped = await controller.veto(resetId, landsAt).catch(() => false);
  showAlert(stopped ? RESULT.vetoed : RESULT.vetoFailed);
}

/** Shows what became of a recovery key, of removed devices and of a fresh start, if the person couldn’t hear it before. */
function useLateNews({ state, controller }: SecretIdentity, isBeneathCall: boolean): void {
  const { recoveryFate, notRemoved, resetStopped } = state;
  useEffect(() => {
    if (!recoveryFate || isBeneathCall) return;
    void ask(recovery.label, RECOVERY_FATE[recoveryFate], [OK]).then(
      (isRead) => isRead && controller.recovery.dismissFate(),
    );
  }, [recoveryFate, isBeneathCall, controller]);
  useEffect(() => {
    if (notRemoved.length === 0 || isBeneathCall) return;
    void ask(secretNotRemovedText(notRemoved), '', [OK]).then(
      (isRead) => isRead && controller.ownDevices.dismissNotRemoved(),
    );
  }, [notRemoved, isBeneathCall, controller]);
  useEffect(() => {
    if (!resetStopped || isBeneathCall) return;
    void ask(RESET.stoppedTitle, RESET.stoppedDetail, [OK]).then(
      (isRead) => isRead && controller.freshStart.dismissStopped(),
    );
  }, [resetStopped, isBeneathCall, controller]);
}

/** Connects the secret chats with the signed-in app, whatever screen is open. */
export function useSecretShell(secret: SecretIdentity, nameOf: FriendNames): void {
  const { state, controller } = secret;
  const { vault, enabled, notices, status } = state;

  const latestNames = useLatest(nameOf);
  useEffect(() => {
    controller.setConfirm((request) => confirmSecret(request, latestNames.current));
    return () => {
      controller.setConfirm(null);
      takeBackQuestions();
    };
  }, [controller, latestNames]);

  const kind = vault?.kind;
  useEffect(() => {
    if (!kind) return;
    const link = takeSecretLink();
    if (link && enabled && kind !== 'certified') controller.joining.joinFromLink(link).catch(() => {});
  }, [kind, enabled, controller]);

  const isBeneathCall = useStore(callInFront);
  useLateNews(secret, isBeneathCall);
  // biome-ignore lint/correctness/useExhaustiveDependencies(secret): only news of resets ask, not every change
  useEffect(() => {
    if (isBeneathCall) return;
    const reset = requestedReset(notices);
    if (!reset) {
      askedAbout.delete(controller);
      return;
    }
    // Each such notice requests the status, which tells whether the person themselves asked for the reset.
    const { pendingReset } = status ?? {};
    const isForeign = pendingReset?.resetId === reset.resetId && !pendingReset.mine;
    if (isForeign && askedAbout.get(controller) !== reset.resetId) void askAboutReset(secret, reset);
  }, [notices, status, controller, isBeneathCall]);
}
