import { useState } from 'react';

/** Shows the first few entries of a long list, and the rest on request, so that the page below stays in reach. */
export function useFirstFew(
  total: number,
  few: number,
): { readonly count: number; readonly showAll: (() => void) | null } {
  const [isAll, setAll] = useState(false);
  return { count: isAll ? total : few, showAll: isAll || total <= few ? null : () => setAll(true) };
}
