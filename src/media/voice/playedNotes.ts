// No screen on the phone uses this yet.
import type { PlainStore } from '../../platform/storage/plainStore';
import { Signal } from '../../state/signal';

const KEY = 'rozerivu.voicePlayed';
const MOST = 2000;

function read(store: PlainStore): string[] {
  try {
    const value: unknown = JSON.parse(store.get(KEY) ?? '');
    return Array.isArray(value) ? value.filter((id) => typeof id === 'string').slice(-MOST) : [];
  } catch {
    return [];
  }
}

/** Remembers which voice notes were played on this device; of very many only the last. */
export class PlayedNotes {
  private readonly signal = new Signal();
  /** Oldest first. */
  private ids: Set<string>;
  readonly subscribe = this.signal.subscribe;

  constructor(private readonly store: PlainStore) {
    this.ids = new Set(read(store));
  }

  has(mediaId: string): boolean {
    return this.ids.has(mediaId);
  }

  mark(mediaId: string): void {
    if (this.ids.has(mediaId)) return;
    this.ids = new Set([...this.ids, mediaId].slice(-MOST));
    this.store.set(KEY, JSON.stringify([...this.ids]));
    this.signal.changed();
  }

  /** To be called when the account leaves this device. */
  forget(): void {
    this.ids = new Set();
    this.store.delete(KEY);
    this.signal.changed();
  }
}
