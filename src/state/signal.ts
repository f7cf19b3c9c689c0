// How everybody hears of changes. A burst of frames costs only what it changes: whoever listens is told once a
// frame, after the last change of it, and what screens read is put together when one of them reads it. That is
// why the stores are our own: those of a library tell of each change at once, and build a whole new value for it.

type Listener = () => void;

/** One subscription, so that the same function may listen twice and leave one at a time. */
interface Subscription {
  readonly tell: Listener;
}

let openBatches = 0;
// The subscriptions of the signals that changed in the open batch.
let changed: ReadonlySet<Subscription>[] = [];

function announce(): void {
  const due = changed;
  changed = [];
  const told = new Set<Listener>();
  let failure: { readonly error: unknown } | null = null;
  for (const subscriptions of due) {
    for (const subscription of [...subscriptions]) {
      const { tell } = subscription;
      // One listener may watch several signals, and one that was told before may have sent this one away.
      if (told.has(tell) || !subscriptions.has(subscription)) continue;
      told.add(tell);
      try {
        tell();
      } catch (error) {
        failure ??= { error };
      }
    }
  }
  if (failure) throw failure.error;
}

/** Runs `work` and tells each listener once afterwards, however much it changed. */
export function batch<T>(work: () => T): T {
  openBatches++;
  try {
    return work();
  } finally {
    openBatches--;
    if (openBatches === 0 && changed.length > 0) announce();
  }
}

export interface Source {
  /** Rises with every change. */
  readonly version: number;
  /** Gives back the way out. */
  subscribe(listener: Listener): () => void;
}

/** Tells who listens that something has changed. */
export class Signal implements Source {
  private readonly subscriptions = new Set<Subscription>();
  version = 0;

  changed(): void {
    this.version++;
    if (this.subscriptions.size === 0) return;
    if (!changed.includes(this.subscriptions)) changed.push(this.subscriptions);
    if (openBatches === 0) announce();
  }

  readonly subscribe = (tell: Listener): (() => void) => {
    const subscription = { tell };
    this.subscriptions.add(subscription);
    return () => void this.subscriptions.delete(subscription);
  };
}
