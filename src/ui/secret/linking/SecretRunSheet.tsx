import { useState } from 'react';
import { isRunLive, type SecretRun } from '../../../secretchat/sync/syncState';
import { secretPaneText } from '../../../secretchat/texts/pane';
import { useStore } from '../../../state/hooks/useStore';
import { callInFront } from '../../../state/stores/callInFront';
import { ActionButton } from '../../controls/ActionButton';
import { BottomSheet } from '../../overlays/BottomSheet';
import type { SecretIdentity } from '../types';
import { RunCard } from './RunCard';

const DONE = secretPaneText.run.done;

/** How this phone is brought in by a scanned code or link, which no other screen shows. */
export function SecretRunSheet({ secret: { state, controller } }: { readonly secret: SecretIdentity }) {
  const [closed, setClosed] = useState<SecretRun | null>(null);
  const isBeneathCall = useStore(callInFront);
  const { run } = state;
  if (isBeneathCall || run?.role !== 'newcomer' || run.code || run === closed) return null;
  const close = () => {
    if (isRunLive(run)) controller.cancelRun();
    setClosed(run);
  };
  return (
    <BottomSheet scrollable onClose={close} accessibilityLabel="Secret chats">
      <RunCard run={run} onCancel={close} />
      {!isRunLive(run) && <ActionButton tone="quiet" label={DONE} onPress={close} />}
    </BottomSheet>
  );
}
