import { type ReactNode, useId } from 'react';
import { Pressable, View } from 'react-native';
import { describedBy, heldByFinger, pressOnMenuKey } from '../browserProps';
import { createStyles } from '../createStyles';
import { colors, space } from '../theme';

/** What pressing the row itself does. */
export interface RowPress {
  /** Lets the list give the focus back to this row after what it opened has closed. */
  readonly id?: string;
  /** Label of the row's button for screen readers, if it isn't the row's text. */
  readonly spoken?: string;
  readonly onPress: () => void;
  readonly onLongPress?: () => void;
  /** Id of the element that describes the long press for screen readers. */
  readonly hintId?: string;
}

interface ListRowProps {
  /** At the left; may have a button of its own. */
  readonly picture: ReactNode;
  /** The row's text. Pressing it presses the row. */
  readonly children: ReactNode;
  /** Buttons at the right. */
  readonly action?: ReactNode;
  /** Absent if only the buttons in the row can be pressed. */
  readonly press?: RowPress;
}

/**
 * A row that can be pressed and has further buttons. The row's own button lies beneath the others instead of around
 * them, since screen readers ignore a button within a button.
 */
export function ListRow({ picture, children, action, press }: ListRowProps) {
  const textId = useId();
  return (
    <View style={styles.row}>
      {press && (
        <Pressable
          nativeID={press.id}
          role="button"
          {...(press.spoken === undefined ? { 'aria-labelledby': textId } : { 'aria-label': press.spoken })}
          {...describedBy(press.hintId)}
          {...pressOnMenuKey(press.onLongPress)}
          onPress={press.onPress}
          onLongPress={press.onLongPress}
          style={({ pressed }) => [styles.whole, pressed && styles.held]}
        />
      )}
      {picture}
      <View
        nativeID={textId}
        aria-hidden={press !== undefined}
        style={[styles.content, press && styles.untouchable, heldByFinger]}
      >
        {children}
      </View>
      {action}
    </View>
  );
}

const styles = createStyles({
  row: {
    minHeight: 68,
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    justifyContent: 'flex-end',
    gap: space.md,
    paddingHorizontal: space.lg,
    paddingVertical: space.sm,
  },
  whole: { position: 'absolute', top: 0, right: space.sm, bottom: 0, left: space.sm, borderRadius: 12 },
  held: { backgroundColor: colors.bgElevated },
  // With large text, the buttons wrap below the name.
  content: {
    flex: 1,
    minWidth: 64,
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    gap: space.md,
  },
  untouchable: { pointerEvents: 'none' },
});
