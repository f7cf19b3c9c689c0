import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';

interface SettingsTrailingProps {
  readonly color?: string;
  /** A screen reader says it as soon as it is there. */
  readonly spoken?: boolean;
  readonly children: string | undefined;
}

/** A few words at the end of an action's row. */
export const SettingsTrailing = ({
  color = colors.textFaint,
  spoken = false,
  children,
}: SettingsTrailingProps) => (
  <Text aria-live={spoken ? 'polite' : undefined} numberOfLines={1} style={[styles.text, { color }]}>
    {children}
  </Text>
);

const styles = createStyles({ text: { flexShrink: 0, fontSize: typeScale.body } });
