import { type ReactNode, useId } from 'react';
import { Pressable, View } from 'react-native';
import { onlyOpens } from '../../platform/movedButtons';
import { describedBy, heldByFinger, pressOnMenuKey } from '../browserProps';
import { createStyles } from '../createStyles';
import { colors, space } from '../theme';

/** What a press on the row itself opens. */
export interface RowPress {
  /** By which the keyboard finds back to the row. */
  readonly id?: string;
  /** What a screen reader calls the row's button, where that is not what the row says. */
  readonly spoken?: string;
  readonly onPress: () => void;
  readonly onLongPress?: () => void;
  /** The element that tells a screen reader of the long press. */
  readonly hintId?: string;
}

interface ListRowProps {
  /** Stands at the left, and may take presses of its own. */
  readonly picture: ReactNode;
  /** What the row says; a press on it is a press on the row. */
  readonly children: ReactNode;
  /** Stands at the right and takes presses of its own. */
  readonly action?: ReactNode;
  /** Absent where only the buttons on the row do something. */
  readonly press?: RowPress;
}

/**
 * A row with buttons on it. The row's own button lies beneath them all, since a button within a button does
 * not exist for a screen reader.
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
          {...onlyOpens}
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
  // Where large text leaves less room for a name, the buttons go below.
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
