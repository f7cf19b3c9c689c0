// How listeners hear of changes. Each is called once per frame, after the last change that the frame made, and what
// screens read is put together only when one of them reads it: a burst of frames costs no more than what it changes.
// That is why the stores are our own: libraries tell of each change at once, and build a whole new value for it.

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
      // One listener may watch several signals, and one that was called before may have ended this subscription.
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

/** Runs `work` and calls each listener once afterwards, however much has changed. */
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
  /** Returns the function that ends the subscription. */
  subscribe(listener: Listener): () => void;
}

/** Calls its listeners when something has changed; it holds no value itself. */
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
