import { nextTask } from './nextTask';

/** Longer than any screen takes between two pictures; a page that was covered meanwhile draws none. */
const NO_PICTURE_MS = 100;

/** Runs `work` just before the next picture is drawn, or soon where nothing is drawn since nobody looks. */
export function beforeNextPicture(work: () => void): void {
  if (document.visibilityState === 'hidden') {
    void nextTask().then(work);
    return;
  }
  const run = () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    work();
  };
  const frame = requestAnimationFrame(run);
  const timer = setTimeout(run, NO_PICTURE_MS);
}

/** Runs `work` when the next picture is on its way to the screen. */
export const afterNextPicture = (work: () => void): void =>
  beforeNextPicture(() => void nextTask().then(work));
