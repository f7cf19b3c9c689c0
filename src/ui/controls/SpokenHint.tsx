import { createStyles } from '../createStyles';
import { Text } from '../Text';

interface SpokenHintProps {
  /** By which the control is `describedBy` it. */
  readonly id: string;
  readonly text: string | undefined;
}

/** What a control does, for a screen reader alone. */
export const SpokenHint = ({ id, text }: SpokenHintProps) =>
  text === undefined ? null : (
    <Text nativeID={id} style={styles.hint}>
      {text}
    </Text>
  );

const styles = createStyles({ hint: { display: 'none' } });
