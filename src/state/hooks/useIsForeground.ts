import { useEffect, useSyncExternalStore } from 'react';
import { appState } from '../../platform/appState';
import { useLatest } from './useLatest';

export const isForeground = (): boolean => appState.current() === 'active';

export const useIsForeground = (): boolean => useSyncExternalStore(appState.onChange, isForeground);

/** Runs each time the app comes back to the foreground. */
export function useOnForeground(callback: () => void): void {
  const latest = useLatest(callback);
  useEffect(
    () =>
      appState.onChange((state) => {
        if (state === 'active') latest.current();
      }),
    [latest],
  );
}
