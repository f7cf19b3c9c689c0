import type { ReactNode } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { useSafeInsets } from '../ui/safeArea';

/** Keeps its children clear of the cut-outs at the left and right of the screen. */
export function SideSafeArea({ style, children }: { style?: StyleProp<ViewStyle>; children?: ReactNode }) {
  const { left, right } = useSafeInsets();
  return <View style={[style, { paddingLeft: left, paddingRight: right }]}>{children}</View>;
}
