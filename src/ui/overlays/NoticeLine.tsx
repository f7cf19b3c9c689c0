import { StyleSheet, View } from 'react-native';
import { Text } from '../Text';
import { colors, radius, space, typeScale } from '../theme';

interface NoticeLineProps {
  readonly notice: string | null;
  /** How far from which edge. */
  readonly place: { readonly top: number } | { readonly bottom: number };
}

/** What has just happened, in a few words over the screen. */
export function NoticeLine({ notice, place }: NoticeLineProps) {
  return (
    // Always there, since a live region that appears together with its text goes unread.
    <View aria-live="polite" style={[styles.line, place]}>
      {notice !== null && (
        <View style={styles.pill}>
          <Text style={styles.text}>{notice}</Text>
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  line: { position: 'absolute', left: 12, right: 12, alignItems: 'center', pointerEvents: 'none' },
  pill: {
    maxWidth: 480,
    paddingHorizontal: space.lg,
    paddingVertical: space.sm,
    borderRadius: radius.md,
    borderWidth: 1,
    borderColor: colors.border,
    backgroundColor: colors.bgElevated,
  },
  text: { color: colors.warning, fontSize: typeScale.body, fontWeight: '600', textAlign: 'center' },
});
