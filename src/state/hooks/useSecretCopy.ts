import { useState } from 'react';
import { announce } from '../../platform/screen/announce';
import { secretCopy } from '../secretCopy';

const CLEARED = 'Copied — cleared in a minute (clipboard history may keep it).';
const STAYS = 'Copied — it stays on the clipboard until you copy something else.';

interface CopiedSecret {
  /** The caller's name for the secret; the secret itself is kept nowhere. */
  readonly what: string;
  /** Tells the person whether the copy will be cleared; empty until that is known. */
  readonly note: string;
}

/** The secret that was copied last on this screen, and the way to copy one. */
export function useSecretCopy() {
  const [copied, setCopied] = useState<CopiedSecret | null>(null);
  const copy = async (what: string, secret: string) => {
    try {
      const { willBeCleared } = await secretCopy.copy(secret);
      setCopied({ what, note: '' });
      const note = (await willBeCleared) ? CLEARED : STAYS;
      setCopied((now) => (now?.what === what ? { what, note } : now));
      announce(note);
    } catch {
      setCopied(null);
    }
  };
  return { copied, copy };
}
