import { useEffect, useState } from 'react';
import { systemKeyboard } from './systemKeyboard';

/** Height of the open keyboard; 0 while it is closed. */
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
