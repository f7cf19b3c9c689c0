import { useEffect } from 'react';
import { StyleSheet } from 'react-native';
import { carryDrafts } from '../account/session/carriedDrafts';
import { notifications, restartFor } from '../platform/notifications';
import { restart } from '../platform/restart';
import { soleWindow } from '../platform/soleWindow';
import { useStore } from '../state/hooks/useStore';
import { ActionButton } from '../ui/controls/ActionButton';
import { Text } from '../ui/Text';
import { colors, typeScale } from '../ui/theme';
import { App } from './App';
import { CentredScreen } from './CentredScreen';
import { Waiting } from './LateScreen';

/** The app, in the one window that may be connected. */
export function Root() {
  const standing = useStore(soleWindow);
  if (standing === 'live') return <App />;
  return standing === 'elsewhere' ? <OpenElsewhere /> : <Waiting />;
}

function OpenElsewhere() {
  // By now the app's screens are gone, and their connection with them.
  useEffect(() => {
    void carryDrafts();
    void soleWindow.leave();
  }, []);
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

const styles = StyleSheet.create({
  title: { color: colors.text, fontSize: 20, fontWeight: '700', textAlign: 'center' },
  text: {
    maxWidth: 320,
    color: colors.textDim,
    fontSize: typeScale.bodyLg,
    lineHeight: 20,
    textAlign: 'center',
  },
});
