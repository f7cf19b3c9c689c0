/** A finger that stays down longer is holding or scrolling, not pressing. */
const LONGEST_PRESS_MS = 300;

let newest = { began: 0, byFinger: false };
let ended = 0;
let installed = false;

/** The last press of a finger or a mouse. Only presses after the first call of `notePresses` are known. */
export const newestPress = () => newest;

/** Whether a press is under way: the finger has come down, and its click hasn't been dispatched yet. */
export const isPressing = () => newest.began > ended && performance.now() - newest.began < LONGEST_PRESS_MS;

/** Whether the code that calls this runs in the handler of a press or a key, not because of a frame or a timer. */
export const isOwnDoing = () => /^(click|key)/.test(globalThis.event?.type ?? '');

/** Starts to record presses, once for the whole page. */
export function notePresses(): void {
  if (installed || typeof window === 'undefined') return;
  installed = true;
  const onBegin = ({ timeStamp, pointerType }: PointerEvent) => {
    newest = { began: timeStamp, byFinger: pointerType === 'touch' };
  };
  const onEnd = ({ timeStamp }: Event) => {
    ended = timeStamp;
  };
  window.addEventListener('pointerdown', onBegin, true);
  window.addEventListener('click', onEnd, true);
  window.addEventListener('pointercancel', onEnd, true);
}
