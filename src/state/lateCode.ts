import { createStore, type Store } from './store';

interface LateState<T> {
  readonly code?: T;
  readonly failed?: boolean;
}

export interface LateCode<T> extends Pick<Store<LateState<T>>, 'get' | 'subscribe'> {
  /** Resolves to whether the code is there, once it has loaded or failed to. */
  load(): Promise<boolean>;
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
      if (!get().code) {
        loading ??= bring();
        await loading;
      }
      return get().code !== undefined;
    },
  };
}
