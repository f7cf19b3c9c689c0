import { View } from 'react-native';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { space } from '../../theme';
import { HintLine } from './HintLine';

interface LoadLineProps {
  readonly text: string;
  /** Absent while it may still come by itself. */
  readonly onRetry?: (() => void) | undefined;
}

/** Stands for what isn't there yet. */
export const LoadLine = ({ text, onRetry }: LoadLineProps) => (
  <View role="status" style={styles.line}>
    <View style={styles.text}>
      <HintLine>{text}</HintLine>
    </View>
    {onRetry && <ActionButton tone="plain" label="Try again" onPress={onRetry} />}
  </View>
);

const styles = createStyles({
  line: { flexDirection: 'row', alignItems: 'center', gap: space.md },
  text: { flex: 1 },
});
