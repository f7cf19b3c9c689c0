// How screens hear of changes. A burst of frames costs only what it changes: the object for the screens is
// built when somebody reads it, and nobody is told more than once a frame.

type Listener = () => void;

let openBatches = 0;
// The listeners of the signals that changed in the open batch.
let changed: ReadonlySet<Listener>[] = [];

function announce(): void {
  const [first, ...others] = changed;
  changed = [];
  if (!first) return;
  // One listener may watch several signals.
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
  subscribe(listener: Listener): () => void;
}

/** Tells who listens that something has changed. */
export class Signal implements Source {
  private readonly listeners = new Set<Listener>();
  version = 0;

  changed(): void {
    this.version++;
    if (this.listeners.size === 0) return;
    if (!changed.includes(this.listeners)) changed.push(this.listeners);
    if (openBatches === 0) announce();
  }

  readonly subscribe = (listener: Listener): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };
}

export interface FieldStore<S extends object> extends Source {
  /** The fields as they are now: a live view, to be changed through `set` alone. */
  readonly state: Readonly<S>;
  /** Takes new values. What is the very same as before changes nothing, nor does what a frame left out. */
  set(patch: Partial<S>): void;
  /** Puts every field back to its first value. */
  reset(): void;
}

/** The fields of one synchroniser. `signal`: its own, where other things change along with them. */
export function createFieldStore<S extends object>(initial: S, signal = new Signal()): FieldStore<S> {
  const state = { ...initial };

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
    subscribe: signal.subscribe,
    get version() {
      return signal.version;
    },
  };
}

type Joined<P> = P extends readonly [() => infer F, ...infer Rest] ? F & Joined<Rest> : object;

/** Actions and fields as one object for the screens, the same object until the source changes. */
export function apiOf<A extends object, P extends readonly (() => object)[]>(
  source: Pick<Source, 'version'>,
  actions: A,
  ...fields: P
): () => A & Joined<P> {
  let built = { ...actions };
  let builtAt = -1;
  return () => {
    if (builtAt === source.version) return built as A & Joined<P>;
    // Copied whole and written over: an object of so many fields joined anew takes a hundred times as long.
    built = { ...built };
    for (const read of fields) Object.assign(built, read());
    builtAt = source.version;
    return built as A & Joined<P>;
  };
}
