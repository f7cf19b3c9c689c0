const query = () =>
  typeof matchMedia === 'undefined' ? null : matchMedia('(prefers-reduced-motion: reduce)');

/** Whether the person asked the system for less movement. */
export const reduceMotion = (): boolean => query()?.matches ?? false;

export function onReduceMotionChange(listener: (reduce: boolean) => void): () => void {
  const media = query();
  const tell = () => listener(reduceMotion());
  media?.addEventListener('change', tell);
  return () => media?.removeEventListener('change', tell);
}
