import { createStore, type Store } from './store';

interface LazyState<T> {
  readonly code?: T;
  readonly failed?: boolean;
}

export interface LazyCode<T> extends Pick<Store<LazyState<T>>, 'get' | 'subscribe'> {
  /** Resolves to whether the code is there, once it has loaded or failed to. */
  load(): Promise<boolean>;
}

/** Code that is no part of the first download: `const shell = lazyCode(() => import('./shell/MainShell'))`. */
export function lazyCode<T>(fetch: () => Promise<T>): LazyCode<T> {
  const { get, set, subscribe } = createStore<LazyState<T>>({});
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
      if (!get().code) {
        loading ??= bring();
        await loading;
      }
      return get().code !== undefined;
    },
  };
}
