import { ActivityIndicator, View } from 'react-native';
import { useConnectionWait } from '../../../ui/controls/connectionWait';
import { createStyles } from '../../../ui/createStyles';
import { Text } from '../../../ui/Text';
import { colors, space, typeScale } from '../../../ui/theme';
import { WAITING_FOR_CONNECTION } from '../../../vocabulary/chat/pendingRows';

/** Shown until the account is loaded: before that, "no friends" or "no conversations" might be wrong. */
export function ConnectingView() {
  const waiting = useConnectionWait();
  return (
    <View style={styles.view}>
      <ActivityIndicator color={colors.textFaint} />
      <Text role="status" style={styles.text}>
        {waiting ? WAITING_FOR_CONNECTION : 'Connecting…'}
      </Text>
    </View>
  );
}

const styles = createStyles({
  view: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: space.lg },
  text: { color: colors.textDim, fontSize: typeScale.bodyLg },
});
