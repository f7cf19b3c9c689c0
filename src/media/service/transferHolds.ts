import { createStore, type Readable } from '../../state/store';

export interface Moving {
  readonly sending: boolean;
  readonly receiving: boolean;
}

/** What moves files at this moment: the app stays awake for it, and doesn't start anew. */
export class TransferHolds implements Readable<Moving> {
  private readonly counts = { send: 0, receive: 0 };
  private readonly store = createStore<Moving>(
    { sending: false, receiving: false },
    (a, b) => a.sending === b.sending && a.receiving === b.receiving,
  );
  readonly get = this.store.get;
  readonly subscribe = this.store.subscribe;

  /** Gives the release, which counts once. */
  hold(kind: 'send' | 'receive'): () => void {
    let held = true;
    this.change(kind, 1);
    return () => {
      if (held) this.change(kind, -1);
      held = false;
    };
  }

  private change(kind: 'send' | 'receive', by: number): void {
    this.counts[kind] += by;
    this.store.set({ sending: this.counts.send > 0, receiving: this.counts.receive > 0 });
  }
}
