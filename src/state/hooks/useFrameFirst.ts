import { useDeferredValue } from 'react';

/** False in a component's very first draw, so that its frame stands at once and what takes longer fills it. */
export const useFrameFirst = (): boolean => useDeferredValue(true, false);
