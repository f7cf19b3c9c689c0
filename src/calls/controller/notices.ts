import type { AppState } from '../../platform/appState';

const always = () => true;

/** Notices that wait, if they must, until the person looks at the app; the newest alone. */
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
