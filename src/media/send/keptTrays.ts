import type { DraftKey, DraftStore, HeldTray } from '../../state/stores/drafts';
import type { PreparedMedia } from '../types';
import type { UnsentMedia } from './unsentMedia';

interface KeptTray extends HeldTray<PreparedMedia> {
  strikeOut(): void;
}

/**
 * Keeps the attachments in all composers on disk, for as long as they wait there. Gives the function that ends this.
 */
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
    // After the new notes are written, so that files which both need aren't deleted.
    for (const [key, { strikeOut }] of before) {
      strikeOut();
      if (!held.has(key)) kept.delete(key);
    }
  });
}
