import { useEffect } from 'react';
import { useStore } from '../../state/hooks/useStore';
import { createStore } from '../../state/store';

export type EmojiCatalogue = typeof import('./catalogue');

const loaded = createStore<EmojiCatalogue | null>(null);

async function loadEmojiCatalogue(): Promise<EmojiCatalogue> {
  const catalogue = loaded.get() ?? (await import('./catalogue'));
  loaded.set(catalogue);
  return catalogue;
}

/** Null until the table is there; asks for it when first drawn. */
export function useEmojiCatalogue(): EmojiCatalogue | null {
  useEffect(() => {
    // Offline on the first opening: the next opening asks again.
    loadEmojiCatalogue().catch(() => undefined);
  }, []);
  return useStore(loaded);
}
