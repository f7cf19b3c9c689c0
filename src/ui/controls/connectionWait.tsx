import { createContext, useContext, useEffect } from 'react';
import { announce } from '../../platform/screen/announce';
import { WAITING_FOR_CONNECTION } from '../../vocabulary/chat/pendingRows';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, typeScale } from '../theme';

/** Whether the connection has been missing for long enough to say so. */
export const ConnectionWaitContext = createContext(false);

export const useConnectionWait = (): boolean => useContext(ConnectionWaitContext);

/** Room for a header's title and its second line: with large letters, everything below would otherwise move. */
export const BOTH_LINES: object = { minHeight: 'calc(34px * var(--letters, 1))', justifyContent: 'center' };

/** The second line of a header while the app waits for the connection. */
export function ConnectionWaitLine() {
  return useConnectionWait() ? <WaitLine /> : null;
}

function WaitLine() {
  // Screen readers ignore a live region that appears together with its text.
  useEffect(() => announce(WAITING_FOR_CONNECTION), []);
  return (
    <Text numberOfLines={1} style={styles.line}>
      {WAITING_FOR_CONNECTION}
    </Text>
  );
}

const styles = createStyles({ line: { color: colors.textFaint, fontSize: typeScale.meta } });
