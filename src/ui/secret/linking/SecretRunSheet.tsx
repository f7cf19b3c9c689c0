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

/**
 * Shows how this phone is approved after it has opened a link or scanned a code. Runs in which it shows a code itself
 * have a card on the screen that started them.
 */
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
