import type { ReactNode } from 'react';
import { View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import { FocusHeading } from './FocusHeading';

interface DayPanelProps {
  readonly name: string;
  readonly headingOf: string;
  /** The day's total, or a word for it. */
  readonly figure: string;
  readonly children: ReactNode;
}

/** One day of a change. */
export const DayPanel = ({ name, headingOf, figure, children }: DayPanelProps) => (
  <View style={styles.panel}>
    <View style={styles.head}>
      <FocusHeading name={headingOf}>{name}</FocusHeading>
      <Text style={styles.figure}>{figure}</Text>
    </View>
    {children}
  </View>
);

const styles = createStyles({
  panel: { gap: space.md, padding: space.md, borderRadius: radius.md, backgroundColor: colors.bgElevated },
  head: { flexDirection: 'row', justifyContent: 'space-between', gap: space.md },
  figure: { color: colors.textDim, fontSize: typeScale.bodyLg },
});
