import { useState } from 'react';
import type { RestoreInput, SecretRestoreResult } from '../../../secretchat/sync/recovery';
import { secretRefusalText } from '../../../secretchat/texts/dialogs';
import { SECRET_RESTORE_CODE_ERROR, secretHistoryText } from '../../../secretchat/texts/history';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { ScannerWindow } from '../../people/ScannerWindow';
import type { SecretPart } from './parts';
import { RestoreSheet } from './RestoreSheet';

const { restore: TEXT, scanPair } = secretHistoryText;
const SCANNER_COPY = {
  title: scanPair.title,
  hint: scanPair.scanHint,
  why: scanPair.why,
  back: scanPair.back,
};

/** Say nothing about the key: it was not looked at. */
const NOT_LOOKED_AT: ReadonlySet<string> = new Set(['rate-limited', 'disabled', 'unanswered']);

function restoredText(result: SecretRestoreResult): string | null | undefined {
  switch (result.kind) {
    case 'ok':
      return TEXT.result(result.stale);
    case 'code':
      return TEXT.code.get(result.reason);
    case 'blob':
      return NOT_LOOKED_AT.has(result.reason) ? secretRefusalText(result.reason) : TEXT.blob;
    case 'walk':
      return TEXT.walk.get(result.verdict);
    case 'declined':
      return null;
    case 'refused':
      return secretRefusalText(result.reason);
  }
}

/** The ways back to the secret chats without another device's approval. */
export function SecretRecoverActions({ secret: { controller }, busy, act }: SecretPart) {
  const [restoring, setRestoring] = useState(false);
  const [scanning, setScanning] = useState(false);
  const restore = async (input: RestoreInput) => {
    const result = await controller.restore(input);
    if (result.kind === 'code' && result.reason !== 'state') return SECRET_RESTORE_CODE_ERROR[result.reason];
    setRestoring(false);
    void act(async () => restoredText(result));
    return null;
  };
  const join = async (code: string) => {
    const outcome = await controller.joining.joinFromPair(code).catch(() => 'unanswered');
    if (outcome === 'ok') return null;
    // Its end would cover what is said of it here.
    if (controller.get().run?.phase === 'failed') controller.cancelRun();
    return scanPair.refused.get(outcome) ?? scanPair.refused.get('unanswered');
  };
  return (
    <>
      <SettingsAction
        label={TEXT.button}
        hint={TEXT.hint}
        disabled={busy}
        onPress={() => setRestoring(true)}
      />
      <SettingsAction
        label={scanPair.label}
        hint={scanPair.hint}
        disabled={busy}
        onPress={() => setScanning(true)}
      />
      {restoring && <RestoreSheet busy={busy} onClose={() => setRestoring(false)} onRestore={restore} />}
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
