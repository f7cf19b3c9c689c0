import { View } from 'react-native';
import { createStyles } from '../createStyles';
import { Icon } from '../Icon';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';
import { describeChannelRetention } from './communityPolicy';

/** Says for how long a channel keeps its messages; empty if it keeps them for ever. */
export function RetentionNote({ days }: { readonly days: number | null }) {
  if (days === null) return null;
  const text = describeChannelRetention(days);
  return (
    <View
      role="img"
      aria-label={`Messages older than ${text} are deleted automatically`}
      testID="channel-retention"
      style={styles.note}
    >
      <Icon name="timer" size={13} color={colors.textFaint} />
      <Text numberOfLines={1} style={styles.text}>
        {text}
      </Text>
    </View>
  );
}

const styles = createStyles({
  note: { flexDirection: 'row', alignItems: 'center', gap: space.xs },
  text: { flexShrink: 1, color: colors.textFaint, fontSize: typeScale.meta },
});
