import { useState } from 'react';

/**
 * Shows the first few entries of a long list, and the rest on request, so that the page below stays in reach. A single
 * further entry is shown as well: the button for it would take about as much room.
 */
export function useFirstFew(
  total: number,
  few: number,
): { readonly count: number; readonly showAll: (() => void) | null } {
  const [isAll, setAll] = useState(false);
  const isWhole = isAll || total <= few + 1;
  return { count: isWhole ? total : few, showAll: isWhole ? null : () => setAll(true) };
}
