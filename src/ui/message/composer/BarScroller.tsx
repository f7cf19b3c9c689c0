import type { ReactNode } from 'react';
import { ScrollView, type StyleProp, type ViewStyle } from 'react-native';

/** For what is pressed beside a text field: the field keeps the focus, and with it the keyboard. */
export const keepsFieldFocus: object = {
  onMouseDown: (event: { preventDefault(): void }) => event.preventDefault(),
};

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
