import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { holdMovedButtons } from '../../platform/movedButtons';

interface MovingRowsProps {
  readonly style?: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}

/**
 * Stands around every list whose rows come, go or change places by themselves, and around its scroller if it has one of
 * its own: what has just come under the finger isn't pressed in place of what stood there. `RowList` brings it along.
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
