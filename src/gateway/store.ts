// The small observable under every synchroniser. A burst of frames costs only the fields it changes: the
// object for the screens is built when somebody reads it, and nobody is told more than once a frame.

type Listener = () => void;

export interface Store<S extends object> {
  /** The fields as they are now: a live view, to be changed through `set` alone. */
  readonly state: Readonly<S>;
  /** Takes new values. What is the very same as before changes nothing, nor does what a frame left out. */
  set(patch: Partial<S>): void;
  /** Puts every field back to its first value. */
  reset(): void;
  subscribe(listener: Listener): () => void;
  /** Rises with every real change. */
  readonly version: number;
}

let openBatches = 0;
// The listeners of the stores that changed in the open batch.
let changed: ReadonlySet<Listener>[] = [];

function announce(): void {
  const [first, ...others] = changed;
  changed = [];
  if (!first) return;
  // One listener may watch several stores.
  const told = others.length > 0 ? new Set([first, ...others].flatMap((set) => [...set])) : [...first];
  let failure: { readonly error: unknown } | null = null;
  for (const listener of told) {
    try {
      listener();
    } catch (error) {
      failure ??= { error };
    }
  }
  if (failure) throw failure.error;
}

/** Runs `work` and tells each listener once afterwards, however many stores and fields it changed. */
export function batch<T>(work: () => T): T {
  openBatches++;
  try {
    return work();
  } finally {
    openBatches--;
    if (openBatches === 0 && changed.length > 0) announce();
  }
}

/** Tells who listens that something has changed. */
export class Signal {
  private readonly listeners = new Set<Listener>();
  /** Rises with every change. */
  version = 0;

  changed(): void {
    this.version++;
    if (this.listeners.size === 0) return;
    if (!changed.includes(this.listeners)) changed.push(this.listeners);
    if (openBatches === 0) announce();
  }

  subscribe(listener: Listener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }
}

export function createStore<S extends object>(initial: S): Store<S> {
  const state = { ...initial };
  const signal = new Signal();

  function set(patch: Partial<S>): void {
    let differs = false;
    for (const key in patch) {
      if (patch[key] === undefined || Object.is(state[key], patch[key])) continue;
      state[key] = patch[key] as S[typeof key];
      differs = true;
    }
    if (differs) signal.changed();
  }

  return {
    state,
    set,
    reset: () => set(initial),
    subscribe: (listener) => signal.subscribe(listener),
    get version() {
      return signal.version;
    },
  };
}

/**
 * Reads the store's fields and the actions as one object for the screens, the same object until a field
 * changes. A synchroniser gives it out as `get api() { return api(); }`.
 */
export function apiOf<S extends object, A extends object>(
  store: Store<S>,
  actions: A,
): () => Readonly<S> & A {
  let built = { ...actions, ...store.state };
  let builtAt = store.version;
  return () => {
    if (builtAt !== store.version) {
      built = { ...actions, ...store.state };
      builtAt = store.version;
    }
    return built;
  };
}
