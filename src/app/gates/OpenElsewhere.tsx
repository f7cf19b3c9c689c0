import { useEffect } from 'react';
import { notifications, restartFor } from '../../platform/notifications';
import { restart } from '../../platform/restart';
import { ActionButton } from '../../ui/controls/ActionButton';
import { CentredScreen } from '../../ui/controls/CentredScreen';
import { createStyles } from '../../ui/createStyles';
import { Text } from '../../ui/Text';
import { colors, typeScale } from '../../ui/theme';
import { handOver } from '../thisPhone';

export function OpenElsewhere() {
  useEffect(() => void handOver(), []);
  // The system may have chosen this window for a tapped notification.
  useEffect(() => notifications.onForegroundEvent(restartFor), []);
  return (
    <CentredScreen>
      <Text role="heading" style={styles.title}>
        Rozerivu is open in another window
      </Text>
      <Text style={styles.text}>It can be used in one window at a time. Nothing you wrote is lost.</Text>
      <ActionButton label="Use it here" onPress={restart.now} />
    </CentredScreen>
  );
}

const styles = createStyles({
  title: { color: colors.text, fontSize: 20, fontWeight: '700', textAlign: 'center' },
  text: {
    maxWidth: 320,
    color: colors.textDim,
    fontSize: typeScale.bodyLg,
    lineHeight: 20,
    textAlign: 'center',
  },
});
