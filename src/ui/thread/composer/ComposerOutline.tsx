import { StyleSheet, View } from 'react-native';
import { createStyles } from '../../createStyles';
import { useSafeInsets } from '../../safeArea';
import { colors, space } from '../../theme';
import { useConversation } from '../threadContext';
import { TOOL } from './ComposerTools';

/** The empty composer, drawn at once when a thread opens, so that its lower end stays still when the rest follows. */
export function ComposerOutline() {
  const { bottom } = useSafeInsets();
  const canPost = useConversation(({ writing }) => writing.canPost);
  return (
    <View aria-hidden style={[styles.end, { paddingBottom: bottom }]}>
      {canPost && (
        <View style={[bar.row, bar.ruled]}>
          <View style={bar.field} />
          <View style={styles.send} />
        </View>
      )}
    </View>
  );
}

/** What the outline and the composer have in common. */
export const bar = createStyles({
  row: {
    flexDirection: 'row',
    alignItems: 'flex-end',
    gap: space.sm,
    paddingHorizontal: space.sm,
    paddingVertical: space.sm,
  },
  ruled: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.border },
  field: {
    flex: 1,
    minWidth: 0,
    flexDirection: 'row',
    // With very large letters, the last buttons go to a line of their own.
    flexWrap: 'wrap',
    alignItems: 'flex-end',
    minHeight: TOOL,
    borderRadius: TOOL / 2,
    backgroundColor: colors.bgInput,
  },
});

const styles = createStyles({
  end: { marginTop: 'auto' },
  send: {
    width: TOOL,
    height: TOOL,
    borderRadius: TOOL / 2,
    backgroundColor: colors.accent,
    // As light as a button that can't be pressed.
    opacity: 0.35,
  },
});
