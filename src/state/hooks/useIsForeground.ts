import { useEffect } from 'react';
import { appState } from '../../platform/appState';
import { useLatest } from './useLatest';
import { useStore } from './useStore';

export const isForeground = (): boolean => appState.current() === 'active';

const foreground = { get: isForeground, subscribe: appState.onChange };

export const useIsForeground = (): boolean => useStore(foreground);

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
