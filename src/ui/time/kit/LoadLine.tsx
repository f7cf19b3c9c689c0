import { View } from 'react-native';
import { WAITING_FOR_CONNECTION } from '../../../vocabulary/chat/pendingRows';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { space } from '../../theme';
import { HintLine } from './HintLine';

interface LoadLineProps {
  readonly text: string;
  /** Without a connection, nothing can load or be requested. */
  readonly offline: boolean;
  /** Absent while loading still goes on by itself. */
  readonly onRetry?: (() => void) | undefined;
}

/** Takes the place of something that isn't loaded yet. */
export const LoadLine = ({ text, offline, onRetry }: LoadLineProps) => (
  <View role="status" style={styles.line}>
    <View style={styles.text}>
      <HintLine>{offline ? WAITING_FOR_CONNECTION : text}</HintLine>
    </View>
    {onRetry && !offline && <ActionButton tone="plain" label="Try again" onPress={onRetry} />}
  </View>
);

const styles = createStyles({
  line: { flexDirection: 'row', alignItems: 'center', gap: space.md },
  text: { flex: 1 },
});
