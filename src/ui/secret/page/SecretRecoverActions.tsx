import { useState } from 'react';
import { secretHistoryText } from '../../../secretchat/texts/history';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { ScannerWindow } from '../../people/ScannerWindow';
import { canRestore } from '../outcomes';
import type { SecretPart } from './parts';
import { useRestore } from './useRestore';

const { restore: TEXT, scanPair } = secretHistoryText;
const SCANNER_COPY = {
  title: scanPair.title,
  hint: scanPair.scanHint,
  why: scanPair.why,
  back: scanPair.back,
};

/** The ways back to the secret chats without another device's approval. */
export function SecretRecoverActions(part: SecretPart) {
  const { secret, busy, act } = part;
  const { controller } = secret;
  const restore = useRestore(part);
  const [scanning, setScanning] = useState(false);
  const join = async (code: string) => {
    const outcome = await controller.joining.joinFromPair(code).catch(() => 'unanswered');
    if (outcome === 'ok') return null;
    // Removes the failed run, whose sheet would cover the message on this page.
    if (controller.get().run?.phase === 'failed') controller.cancelRun();
    return scanPair.refused.get(outcome) ?? scanPair.refused.get('unanswered');
  };
  return (
    <>
      {canRestore(secret.state) && (
        <SettingsAction label={TEXT.button} hint={TEXT.hint} disabled={busy} onPress={restore.begin} />
      )}
      <SettingsAction
        label={scanPair.label}
        hint={scanPair.hint}
        disabled={busy}
        onPress={() => setScanning(true)}
      />
      {restore.sheet}
      {scanning && (
        <ScannerWindow
          copy={SCANNER_COPY}
          onClose={() => setScanning(false)}
          onScanned={(code) => {
            setScanning(false);
            void act(() => join(code));
          }}
        />
      )}
    </>
  );
}
