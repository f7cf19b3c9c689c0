import type { ReactNode } from 'react';
import { StyleSheet } from 'react-native';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';

/** A quiet line that helps with the field above it. */
export const HintLine = ({ children }: { readonly children: ReactNode }) => (
  <Text style={styles.hint}>{children}</Text>
);

const styles = StyleSheet.create({
  hint: { color: colors.textFaint, fontSize: typeScale.body, lineHeight: 18 },
});
