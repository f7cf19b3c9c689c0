import { type ReactNode, useId } from 'react';
import { Animated, ScrollView, View } from 'react-native';
import { column } from '../column';
import { createStyles } from '../createStyles';
import { NewlyShown } from '../overlays/NewlyShown';
import { useOpenOverlay } from '../overlays/openOverlays';
import { SheetTitleId } from '../overlays/SheetCard';
import { useHeldFocus } from '../overlays/useHeldFocus';
import { useSafeInsets } from '../safeArea';
import { colors, space } from '../theme';
import { useKeyboardLift } from './lift';

interface KeyboardSheetOverlayProps {
  readonly onClose: () => void;
  /** For what appears by itself, not because of a press: it ignores presses until it could be read. */
  readonly readFirst?: boolean;
  readonly children?: ReactNode;
}

/** A small sheet at the bottom that stays above the keyboard. A tap above the sheet closes it. */
export function KeyboardSheetOverlay({ onClose, readFirst = false, children }: KeyboardSheetOverlayProps) {
  useOpenOverlay(onClose);
  const { bottom } = useSafeInsets();
  const root = useHeldFocus({ closed: true });
  const titleId = useId();
  // Clears the safe inset or the keyboard, whichever is higher, with the same gap above.
  const paddingBottom = useKeyboardLift().interpolate({
    inputRange: [0, bottom, bottom + 1],
    outputRange: [bottom + space.lg, bottom + space.lg, bottom + space.lg + 1],
  });
  return (
    <View
      ref={root}
      style={[styles.overlay, column.outgrown]}
      accessibilityViewIsModal
      aria-modal
      role="dialog"
      aria-labelledby={titleId}
    >
      <NewlyShown question={readFirst} style={styles.whole}>
        <View aria-hidden testID="keyboard-sheet-backdrop" style={styles.above} {...{ onClick: onClose }} />
        <Animated.View style={[styles.sheet, { paddingBottom }]}>
          <ScrollView
            style={styles.scroll}
            contentContainerStyle={styles.content}
            keyboardShouldPersistTaps="handled"
          >
            <SheetTitleId value={titleId}>{children}</SheetTitleId>
          </ScrollView>
        </Animated.View>
      </NewlyShown>
    </View>
  );
}

const styles = createStyles({
  overlay: {
    position: 'absolute',
    top: 0,
    right: 0,
    bottom: 0,
    left: 0,
    backgroundColor: colors.scrimHeavy,
  },
  whole: { flex: 1, justifyContent: 'flex-end' },
  above: { flex: 1 },
  sheet: { flexShrink: 1 },
  scroll: { flexGrow: 0, flexShrink: 1 },
  content: { paddingHorizontal: space.md },
});
