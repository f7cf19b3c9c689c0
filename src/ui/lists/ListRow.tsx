import { type ReactNode, useId } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { colors, space } from '../theme';

interface ListRowProps {
  /** Stands at the left, and may take presses of its own. */
  readonly picture: ReactNode;
  /** What the row says; a press on it is a press on the row. */
  readonly children: ReactNode;
  /** Stands at the right and takes presses of its own. */
  readonly action?: ReactNode;
  readonly onPress: () => void;
}

/**
 * A row that opens something, with other buttons on it. The row's own button lies beneath them all, since a
 * button within a button does not exist for a screen reader; it is called what the row says.
 */
export function ListRow({ picture, children, action, onPress }: ListRowProps) {
  const textId = useId();
  return (
    <View style={styles.row}>
      <Pressable
        role="button"
        aria-labelledby={textId}
        onPress={onPress}
        style={({ pressed }) => [styles.whole, pressed && styles.held]}
      />
      {picture}
      <View nativeID={textId} aria-hidden style={styles.content}>
        {children}
      </View>
      {action}
    </View>
  );
}

const styles = StyleSheet.create({
  row: {
    minHeight: 68,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingHorizontal: space.lg,
    paddingVertical: space.sm,
  },
  whole: { position: 'absolute', top: 0, right: space.sm, bottom: 0, left: space.sm, borderRadius: 12 },
  held: { backgroundColor: colors.bgElevated },
  content: {
    flex: 1,
    minWidth: 0,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    pointerEvents: 'none',
  },
});
