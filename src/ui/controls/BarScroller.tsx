import type { ReactNode } from 'react';
import { ScrollView, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { keepsFieldFocus } from '../browserProps';
import { colors } from '../theme';

/** Most mice have only a vertical wheel. */
const turnsWheelSideways: object = {
  onWheel: ({
    currentTarget,
    deltaX,
    deltaY,
  }: {
    currentTarget: { scrollLeft: number };
    deltaX: number;
    deltaY: number;
  }) => {
    if (deltaX === 0) currentTarget.scrollLeft += deltaY;
  },
};

/** Style of a bar directly above the composer, with a line on top. */
export const composerBar: ViewStyle = {
  flexGrow: 0,
  borderTopWidth: StyleSheet.hairlineWidth,
  borderColor: colors.border,
  backgroundColor: colors.bg,
};

interface BarScrollerProps {
  readonly label?: string;
  readonly style?: StyleProp<ViewStyle>;
  readonly contentStyle?: StyleProp<ViewStyle>;
  readonly children: ReactNode;
}

/** A row above the composer that scrolls sideways. */
export function BarScroller({ label, style, contentStyle, children }: BarScrollerProps) {
  return (
    <ScrollView
      horizontal
      role={label === undefined ? undefined : 'group'}
      aria-label={label}
      showsHorizontalScrollIndicator={false}
      keyboardShouldPersistTaps="handled"
      style={style}
      contentContainerStyle={contentStyle}
      {...keepsFieldFocus}
      {...turnsWheelSideways}
    >
      {children}
    </ScrollView>
  );
}
