import { type RefObject, useEffect, useRef } from 'react';

/** True while the screen is mounted, for answers that arrive late. */
export function useMounted(): Readonly<RefObject<boolean>> {
  const mounted = useRef(false);
  useEffect(() => {
    mounted.current = true;
    return () => {
      mounted.current = false;
    };
  }, []);
  return mounted;
}
