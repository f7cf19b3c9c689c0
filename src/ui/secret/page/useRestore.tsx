import { type ReactNode, useState } from 'react';
import type { RestoreInput, SecretRestoreResult } from '../../../secretchat/sync/recovery';
import { secretRefusalText } from '../../../secretchat/texts/dialogs';
import { SECRET_RESTORE_CODE_ERROR, secretHistoryText } from '../../../secretchat/texts/history';
import type { SecretPart } from './parts';
import { RestoreSheet } from './RestoreSheet';

const { restore: TEXT } = secretHistoryText;

/** Failures that don't mean that the key is wrong: the server didn't look it up. */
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

/** Restores the secret chats with the recovery key, which the person enters in `sheet`. The screen has to draw that. */
export function useRestore({ secret: { controller }, busy, act }: SecretPart): {
  readonly begin: () => void;
  readonly sheet: ReactNode;
} {
  const [isOpen, setOpen] = useState(false);
  const restore = async (input: RestoreInput) => {
    const result = await controller.restore(input);
    if (result.kind === 'code' && result.reason !== 'state') return SECRET_RESTORE_CODE_ERROR[result.reason];
    setOpen(false);
    void act(async () => restoredText(result));
    return null;
  };
  return {
    begin: () => setOpen(true),
    sheet: isOpen && <RestoreSheet busy={busy} onClose={() => setOpen(false)} onRestore={restore} />,
  };
}
