import { createStore, type Readable } from '../../state/store';

export interface Moving {
  readonly sending: boolean;
  readonly receiving: boolean;
}

/** Counts the transfers in progress: meanwhile the app is kept alive, and doesn't restart for an update. */
export class TransferHolds implements Readable<Moving> {
  private readonly counts = { send: 0, receive: 0 };
  private readonly store = createStore<Moving>(
    { sending: false, receiving: false },
    (a, b) => a.sending === b.sending && a.receiving === b.receiving,
  );
  readonly get = this.store.get;
  readonly subscribe = this.store.subscribe;

  /** Gives the release; calling it again does nothing. */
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
