import { isInView } from './isInView';

const topOf = (row: Element): number => row.getBoundingClientRect().top;

/**
 * To be called just before the rows of a list change, given by the ref of its scroller. Returns the function to call just
 * after it: if rows have changed places, it scrolls so that most of those in view stay where they were. The browser keeps
 * the place by itself after all other changes, but would go along with a conversation that rises to the start.
 */
export function holdRows(scroller: unknown): () => void {
  const content = scroller instanceof HTMLElement && scroller.firstElementChild;
  if (!content) return () => {};
  const rows = [...content.children];
  // Whoever sees the start of the list wants to see what comes there.
  if (!rows[0] || isInView(rows[0], scroller)) return () => {};
  const inView = rows.filter((row) => isInView(row, scroller)).map((row) => ({ row, top: topOf(row) }));
  return () => {
    const known = new Set(rows);
    const now = [...content.children].filter((row) => known.has(row));
    const before = rows.filter((row) => row.isConnected);
    if (now.every((row, i) => row === before[i])) return;
    scroller.style.setProperty('overflow-anchor', 'none');
    const moves = inView
      .filter(({ row }) => row.isConnected)
      .map(({ row, top }) => topOf(row) - top)
      .sort((a, b) => a - b);
    // A relative step doesn't interrupt a scroll in progress.
    scroller.scrollBy({ top: moves[moves.length >> 1] ?? 0, behavior: 'instant' });
    scroller.style.removeProperty('overflow-anchor');
  };
}
