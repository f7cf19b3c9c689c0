import { useEffect, useState } from 'react';
import { type ApproverRun, isRunLive, type SecretRun } from '../../../secretchat/sync/syncState';
import { secretPaneText } from '../../../secretchat/texts/pane';
import { useLatest } from '../../../state/hooks/useLatest';
import { useStore } from '../../../state/hooks/useStore';
import { createStore } from '../../../state/store';
import { callInFront } from '../../../state/stores/callInFront';
import { ScannerWindow } from '../../people/ScannerWindow';
import type { SecretIdentity } from '../types';
import { secretErrorText } from '../useSecretAct';
import { ApprovalSheet } from './ApprovalSheet';
import { type ApprovalSheetMode, pickApprovalSheet } from './approvalSheets';
import { type ApprovalQuestion, mountApprovalSurface } from './approvalSurface';
import { useAddedDevices, useWaitingDevices } from './useDeviceNudges';

const { approve } = secretPaneText;
const SCANNER_COPY = {
  title: approve.scanTitle,
  hint: approve.scanHint,
  why: approve.scanWhy,
  back: approve.scanBack,
};

/** The run whose sheet the person has closed. Outside the component, which mounts again after a call. */
const closedRun = createStore<SecretRun | null>(null);

/** A run that is publishing the new roster can't be cancelled any more. */
const isCancellable = (run: ApproverRun | null): boolean => run?.phase !== 'publishing';

/** The sheets and alerts that open by themselves when a device waits for approval, is being approved or was added. */
export function SecretNudges({ secret }: { readonly secret: SecretIdentity }) {
  const { state, controller } = secret;
  const run = state.run?.role === 'approver' ? state.run : null;
  const [scanning, setScanning] = useState(false);
  const [busy, setBusy] = useState(false);
  const [question, setQuestion] = useState<ApprovalQuestion | null>(null);
  const [scanError, setScanError] = useState<string | null>(null);
  const closed = useStore(closedRun);
  const hint = useWaitingDevices(secret);

  const openScanner = () => {
    if (busy) return;
    setScanError(null);
    setScanning(true);
  };
  const latestOpen = useLatest(openScanner);
  useEffect(() => mountApprovalSurface({ ask: setQuestion, scan: () => latestOpen.current() }), [latestOpen]);

  const isAsking = run?.phase === 'asking';
  useEffect(() => {
    if (question && !isAsking) question.answer(false);
  }, [question, isAsking]);

  // A sheet that opens now would cover the buttons of the call.
  const isBeneathCall = useStore(callInFront);
  const picked = pickApprovalSheet({ scanning, question, busy, run, closedRun: closed, scanError, hint });
  const mode = isBeneathCall ? null : picked;
  useAddedDevices(secret, scanning || picked !== null);

  const scanned = async (raw: string) => {
    setScanning(false);
    setBusy(true);
    try {
      await controller.approving.approve({ kind: 'qr', raw });
      setScanError(null);
    } catch (error) {
      setScanError(secretErrorText(error) || null);
    }
    setBusy(false);
  };

  const close = (shown: ApprovalSheetMode) => {
    if (shown.kind === 'question') shown.question.answer(false);
    if (shown.kind === 'error') setScanError(null);
    if (shown.kind === 'hint') controller.others.dismissWaiting(shown.device.fromSession);
    if (shown.kind !== 'run') return;
    if (isRunLive(shown.run) && isCancellable(shown.run)) controller.cancelRun();
    closedRun.set(shown.run);
  };
  const scanAnew = () => {
    if (busy) return;
    if (run) closedRun.set(run);
    if (hint) controller.others.dismissWaiting(hint.fromSession);
    openScanner();
  };

  if (scanning) {
    return (
      <ScannerWindow
        copy={SCANNER_COPY}
        onScanned={(raw) => void scanned(raw)}
        onClose={() => setScanning(false)}
      />
    );
  }
  return (
    mode && (
      <ApprovalSheet
        mode={mode}
        cancellable={isCancellable(run)}
        onClose={() => close(mode)}
        onScan={scanAnew}
        onCancelRun={() => controller.cancelRun()}
      />
    )
  );
}
