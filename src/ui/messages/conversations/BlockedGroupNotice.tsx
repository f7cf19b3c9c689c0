import { StyleSheet, View } from 'react-native';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { BLOCKED_GROUP_NOTICE } from '../../people/blockedNotice';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, typeScale } from '../../theme';

interface BlockedGroupNoticeProps {
  readonly onLeave: () => void;
  readonly onStay: () => void;
}

const { title, body, leave, stay } = BLOCKED_GROUP_NOTICE;

/** Shown above the messages of a group that has a member whom the person blocked. */
export const BlockedGroupNotice = ({ onLeave, onStay }: BlockedGroupNoticeProps) => (
  <View role="region" aria-label={title} style={styles.card}>
    <View style={styles.head}>
      <Icon name="ban" size={iconSize.sm} color={colors.textDim} />
      <Text style={styles.title}>{title}</Text>
    </View>
    <Text style={styles.body}>{body}</Text>
    <View style={styles.buttons}>
      <ActionButton wide tone="danger" label={leave} onPress={onLeave} />
      <ActionButton wide tone="plain" label={stay} onPress={onStay} />
    </View>
  </View>
);

const styles = createStyles({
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
});
