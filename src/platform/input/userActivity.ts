/** Calls `used` on every press, key and input within a view, given by its ref. Returns the function that stops this. */
export function onUserActivity(view: unknown, used: () => void): () => void {
  if (!(view instanceof HTMLElement)) return () => {};
  const kinds = ['click', 'keydown', 'input'];
  for (const kind of kinds) view.addEventListener(kind, used, true);
  return () => {
    for (const kind of kinds) view.removeEventListener(kind, used, true);
  };
}
