import { useEffect, useState } from 'react';
import { Animated } from 'react-native';
import { systemKeyboard } from './systemKeyboard';

const covered = () => Math.max(0, -systemKeyboard.height());

/** How far the keyboard covers the screen, as an animated value: it changes without rendering. */
export function useKeyboardLift(): Animated.Value {
  const [lift] = useState(() => new Animated.Value(covered()));
  useEffect(() => {
    lift.setValue(covered());
    return systemKeyboard.onHeight(() => lift.setValue(covered()));
  }, [lift]);
  return lift;
}
