import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { holdMovedButtons } from '../../platform/movedButtons';

interface MovingRowsProps {
  readonly style?: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}

/**
 * Has to surround every list whose rows are added, removed or reordered by themselves, including the list's scroller: a
 * row that has just moved under the finger ignores presses meant for the one before it. `RowList` includes it.
 */
export function MovingRows({ style, children }: MovingRowsProps) {
  const root = useRef<View>(null);
  useLayoutEffect(() => holdMovedButtons(root.current), []);
  return (
    <View ref={root} style={style}>
      {children}
    </View>
  );
}
