import type { AppState } from '../../platform/appState';

const always = () => true;

/** Shows notices at once, or when the app is next in front; only the newest one waits. */
export function createNotices(appState: AppState, show: (text: string) => void) {
  let drop = () => {};
  return {
    notify(text: string, isStillValid: () => boolean = always): void {
      drop();
      if (appState.current() === 'active') {
        show(text);
        return;
      }
      const leave = appState.onChange((phase) => {
        if (phase !== 'active') return;
        drop();
        if (isStillValid()) show(text);
      });
      drop = () => {
        leave();
        drop = () => {};
      };
    },
    drop: () => drop(),
  };
}
