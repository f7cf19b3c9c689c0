import { nextTask } from './nextTask';

/** Longer than any screen takes between two repaints; a page that was covered meanwhile has none. */
const NO_PAINT_MS = 100;

/** Runs `work` just before the next repaint, or soon where there is none because the page is hidden. */
export function beforeNextPaint(work: () => void): void {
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
  const timer = setTimeout(run, NO_PAINT_MS);
}

/** Runs `work` when the next repaint is on its way to the screen. */
export const afterNextPaint = (work: () => void): void => beforeNextPaint(() => void nextTask().then(work));
