import { createStyles } from '../createStyles';
import { Text } from '../Text';

interface SpokenHintProps {
  /** Has to be passed to `describedBy` on the control. */
  readonly id: string;
  readonly text: string | undefined;
}

/** A description of a control for screen readers only. */
export const SpokenHint = ({ id, text }: SpokenHintProps) =>
  text === undefined ? null : (
    <Text nativeID={id} style={styles.hint}>
      {text}
    </Text>
  );

const styles = createStyles({ hint: { display: 'none' } });
