import { useEffect, useState } from 'react';
import { systemKeyboard } from './systemKeyboard';

/** The height of the open keyboard as a plain number, for extra space at the bottom. */
export function useKeyboardHeight(): number {
  const [height, setHeight] = useState(0);
  useEffect(() => {
    const ends = [systemKeyboard.onShown(setHeight), systemKeyboard.onHidden(() => setHeight(0))];
    return () => {
      for (const end of ends) end();
    };
  }, []);
  return height;
}
