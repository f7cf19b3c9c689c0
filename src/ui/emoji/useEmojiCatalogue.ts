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

/** Null until the emoji table has loaded. The first component that uses this hook loads it. */
export function useEmojiCatalogue(): EmojiCatalogue | null {
  useEffect(() => {
    // Loading fails offline; the next component to mount tries again.
    loadEmojiCatalogue().catch(() => undefined);
  }, []);
  return useStore(loaded);
}
