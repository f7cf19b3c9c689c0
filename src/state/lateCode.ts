import { createStore, type Store } from './store';

interface LateState<T> {
  readonly code?: T;
  readonly failed?: boolean;
}

export interface LateCode<T> extends Pick<Store<LateState<T>>, 'get' | 'subscribe'> {
  /** Does nothing while the code is there or on its way. */
  load(): Promise<void>;
}

/** Code that is no part of the first download: `const shell = lateCode(() => import('./shell/MainShell'))`. */
export function lateCode<T>(fetch: () => Promise<T>): LateCode<T> {
  const { get, set, subscribe } = createStore<LateState<T>>({});
  let loading = false;
  return {
    get,
    subscribe,
    async load() {
      if (loading || get().code) return;
      loading = true;
      set({});
      set(
        await fetch().then(
          (code) => ({ code }),
          () => ({ failed: true }),
        ),
      );
      loading = false;
    },
  };
}
