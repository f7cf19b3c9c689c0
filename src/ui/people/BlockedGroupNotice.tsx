import { Pressable, StyleSheet, View } from 'react-native';
import { Icon } from '../Icon';
import { Text } from '../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../theme';
import { BLOCKED_GROUP_NOTICE } from './blockedNotice';

interface BlockedGroupNoticeProps {
  readonly onLeave: () => void;
  readonly onStay: () => void;
}

const { title, body, leave, stay } = BLOCKED_GROUP_NOTICE;

/** Stands above the messages of a group with somebody the person has blocked. */
export const BlockedGroupNotice = ({ onLeave, onStay }: BlockedGroupNoticeProps) => (
  <View role="region" aria-label={title} style={styles.card}>
    <View style={styles.head}>
      <Icon name="ban" size={iconSize.sm} color={colors.textDim} />
      <Text style={styles.title}>{title}</Text>
    </View>
    <Text style={styles.body}>{body}</Text>
    <View style={styles.buttons}>
      <Pressable
        role="button"
        onPress={onLeave}
        style={({ pressed }) => [styles.button, styles.leave, pressed && styles.pressed]}
      >
        <Text style={[styles.label, styles.leaveLabel]}>{leave}</Text>
      </Pressable>
      <Pressable
        role="button"
        onPress={onStay}
        style={({ pressed }) => [styles.button, styles.stay, pressed && styles.pressed]}
      >
        <Text style={styles.label}>{stay}</Text>
      </Pressable>
    </View>
  </View>
);

const styles = StyleSheet.create({
  card: {
    gap: space.sm,
    margin: space.sm,
    padding: space.md,
    borderRadius: radius.md,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    backgroundColor: colors.bgElevated,
  },
  head: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  title: { flex: 1, color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '600' },
  body: { color: colors.textDim, fontSize: typeScale.meta, lineHeight: 17 },
  buttons: { flexDirection: 'row', gap: space.sm, marginTop: space.xs },
  button: {
    flex: 1,
    minHeight: touch.min,
    paddingHorizontal: space.md,
    borderRadius: radius.sm,
    alignItems: 'center',
    justifyContent: 'center',
  },
  pressed: { opacity: 0.65 },
  leave: { backgroundColor: colors.danger },
  stay: { backgroundColor: colors.bgInput },
  label: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '600' },
  leaveLabel: { color: colors.onAccent, fontWeight: '700' },
});
