import { useEffect, useState } from 'react';
import { Animated } from 'react-native';
import { systemKeyboard } from './systemKeyboard';

const covered = () => Math.max(0, -systemKeyboard.height());

/** How far the keyboard covers the screen, as an animated value that moves without a new draw. */
export function useKeyboardLift(): Animated.Value {
  const [lift] = useState(() => new Animated.Value(covered()));
  useEffect(() => {
    lift.setValue(covered());
    return systemKeyboard.onHeight(() => lift.setValue(covered()));
  }, [lift]);
  return lift;
}

/** The height of the open keyboard as a plain number, for a bottom sheet's extra space. */
export function useSheetKeyboardHeight(): number {
  const [height, setHeight] = useState(0);
  useEffect(() => {
    const ends = [systemKeyboard.onShown(setHeight), systemKeyboard.onHidden(() => setHeight(0))];
    return () => {
      for (const end of ends) end();
    };
  }, []);
  return height;
}
