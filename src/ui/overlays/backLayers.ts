import { useEffect } from 'react';
import { backButton } from '../../platform/backButton';
import { useLatest } from '../../state/hooks/useLatest';

/** What back closes first: the open layer with the largest number. */
export const BACK_LAYER = {
  callRoot: -10,
  tab: 0,
  addFriend: 5,
  search: 10,
  myTime: 15,
  thread: 20,
  selection: 23,
  composerPanel: 25,
  profile: 30,
  reportSheet: 35,
  forward: 40,
  join: 50,
  joinPreview: 55,
  friendLink: 60,
  authForm: 65,
  scanner: 70,
} as const;

export type BackLayerName = keyof typeof BACK_LAYER;

interface Entry {
  readonly layer: number;
  readonly seq: number;
  readonly onBack: (() => void) | null;
  readonly label?: () => string;
}

export type BackStack = {
  /** A null handler blocks: the press ends there. Returns the removal. */
  add(layer: number, onBack: (() => void) | null, label?: () => string): () => void;
  /** Whether a layer took the press. */
  dispatch(): boolean;
  top(): { layer: number; blocked: boolean; label?: string } | undefined;
  size(): number;
};

export function createBackStack(): BackStack {
  const entries = new Set<Entry>();
  let nextSeq = 0;

  function topEntry(): Entry | undefined {
    let top: Entry | undefined;
    for (const entry of entries) {
      if (!top || entry.layer > top.layer || (entry.layer === top.layer && entry.seq > top.seq)) top = entry;
    }
    return top;
  }

  return {
    add(layer, onBack, label) {
      const entry: Entry = { layer, seq: nextSeq++, onBack, label };
      entries.add(entry);
      return () => void entries.delete(entry);
    },
    dispatch() {
      const top = topEntry();
      top?.onBack?.();
      return top !== undefined;
    },
    top() {
      const top = topEntry();
      return top && { layer: top.layer, blocked: top.onBack === null, label: top.label?.() };
    },
    size: () => entries.size,
  };
}

const layers = createBackStack();

let listening = false;

/** From here on the browser's own back is a press for the app, and no longer leaves it. */
export function listenForBack(): void {
  if (listening) return;
  listening = true;
  backButton.onPress(() => layers.dispatch());
}

/**
 * Holds a layer while `active`; back calls the `onBack` of the last render. Modal windows need none: an open
 * one gets the press before any layer.
 */
export function useBackLayer(active: boolean, name: BackLayerName, onBack: () => void): void {
  const latest = useLatest(onBack);
  useEffect(() => {
    if (!active) return;
    listenForBack();
    return layers.add(BACK_LAYER[name], () => latest.current());
  }, [active, name, latest]);
}

export const openBackLayerCount = (): number => layers.size();

export const topBackLayer = (): number | undefined => layers.top()?.layer;
