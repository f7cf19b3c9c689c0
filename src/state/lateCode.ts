import { createStore, type Store } from './store';

interface LateState<T> {
  readonly code?: T;
  readonly failed?: boolean;
}

export interface LateCode<T> extends Pick<Store<LateState<T>>, 'get' | 'subscribe'> {
  /** Resolves when the code is there, or has failed to load. */
  load(): Promise<void>;
}

/** Code that is no part of the first download: `const shell = lateCode(() => import('./shell/MainShell'))`. */
export function lateCode<T>(fetch: () => Promise<T>): LateCode<T> {
  const { get, set, subscribe } = createStore<LateState<T>>({});
  let loading: Promise<void> | null = null;
  const bring = async () => {
    set({});
    set(
      await fetch().then(
        (code) => ({ code }),
        () => ({ failed: true }),
      ),
    );
    loading = null;
  };
  return {
    get,
    subscribe,
    async load() {
      if (get().code) return;
      loading ??= bring();
      await loading;
    },
  };
}
