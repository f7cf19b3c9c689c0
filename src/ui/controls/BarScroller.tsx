import type { ReactNode } from 'react';
import { ScrollView, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { keepsFieldFocus } from '../browserProps';
import { colors } from '../theme';

/** A mouse has one wheel. */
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

/** A bar above the composer, set off from what lies above it. */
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

/** One row of the composer's bars, scrolled sideways. */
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
