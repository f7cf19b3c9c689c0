import { createContext, useContext, useEffect } from 'react';
import { StyleSheet } from 'react-native';
import { announce } from '../../platform/announce';
import { WAITING_FOR_CONNECTION } from '../../vocabulary/chat/pendingRows';
import { Text } from '../Text';
import { colors, typeScale } from '../theme';

/** Whether the app has been without the server for long enough to say so. */
export const ConnectionWaitContext = createContext(false);

export const useConnectionWait = (): boolean => useContext(ConnectionWaitContext);

/** Stands in a header's second line while the app waits for the server. */
export function ConnectionWaitLine() {
  return useConnectionWait() ? <WaitLine /> : null;
}

function WaitLine() {
  // A live region that appears together with its text goes unread.
  useEffect(() => announce(WAITING_FOR_CONNECTION), []);
  return (
    <Text numberOfLines={1} style={styles.line}>
      {WAITING_FOR_CONNECTION}
    </Text>
  );
}

const styles = StyleSheet.create({ line: { color: colors.textFaint, fontSize: typeScale.meta } });
