/** Only "active" is the foreground. */
export type AppPhase = 'active' | 'background' | 'inactive';

export interface AppState {
  current(): AppPhase;
  onChange(listener: (phase: AppPhase) => void): () => void;
}

export const appState: AppState = {
  current: () =>
    typeof document === 'undefined' || document.visibilityState === 'visible' ? 'active' : 'background',
  onChange(listener) {
    if (typeof document === 'undefined') return () => {};
    const tell = () => listener(appState.current());
    document.addEventListener('visibilitychange', tell);
    return () => document.removeEventListener('visibilitychange', tell);
  },
};
