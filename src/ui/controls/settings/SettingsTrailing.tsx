import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';

interface SettingsTrailingProps {
  readonly color?: string;
  /** Screen readers read the text out as soon as it appears. */
  readonly spoken?: boolean;
  readonly children: string | undefined;
}

/** A short text at the end of a `SettingsAction`. */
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
