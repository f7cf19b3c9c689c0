import type { DraftKey, DraftStore, HeldTray } from '../../state/stores/drafts';
import type { PreparedMedia } from '../types';
import type { UnsentMedia } from './unsentMedia';

interface KeptTray extends HeldTray<PreparedMedia> {
  strikeOut(): void;
}

/** Notes what waits in the composers, for as long as it waits there. Gives the function that ends it. */
export function keepTrays(
  drafts: Pick<DraftStore, 'heldTrays' | 'onWriting'>,
  unsent: Pick<UnsentMedia, 'note'>,
): () => void {
  const kept = new Map<DraftKey, KeptTray>();
  return drafts.onWriting(() => {
    const held = drafts.heldTrays<PreparedMedia>();
    const before = new Map(kept);
    for (const [key, { tray, retention }] of held) {
      const last = before.get(key);
      if (last?.tray === tray && last.retention === retention) before.delete(key);
      else {
        const strikeOut = unsent.note({ key, text: '', picked: [], retention, isWaiting: true }, tray);
        kept.set(key, { tray, retention, strikeOut });
      }
    }
    // After the new ones, so that the contents of what stays are never let go.
    for (const [key, { strikeOut }] of before) {
      strikeOut();
      if (!held.has(key)) kept.delete(key);
    }
  });
}
