import { useEffect } from 'react';
import { backButton } from '../../platform/input/backButton';
import { useLatest } from '../../state/hooks/useLatest';

/** The order in which back closes things: the open layer with the highest number goes first. */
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
  /** With null as `onBack`, the layer swallows back. Returns the function that removes the layer. */
  add(layer: number, onBack: (() => void) | null, label?: () => string): () => void;
  /** Returns whether a layer handled back. */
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

/** From the first call on, the browser's back button goes to the app instead of leaving it. */
export function listenForBack(): void {
  if (listening) return;
  listening = true;
  backButton.onPress(() => layers.dispatch());
}

/**
 * Opens a layer while `active`; back then calls the latest `onBack`. Modal windows don't need one: they receive back
 * before any layer.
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
