import type { ReactNode } from 'react';
import { View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors } from '../../theme';
import { rowStyles } from './rowParts';

interface SettingsNoteProps {
  tone?: 'error';
  children: ReactNode;
  testID?: string;
}

export function SettingsNote({ tone, children, testID }: SettingsNoteProps) {
  return (
    <View testID={testID} style={rowStyles.row}>
      <Text style={[rowStyles.hint, styles.note, tone === 'error' && { color: colors.dangerText }]}>
        {children}
      </Text>
    </View>
  );
}

const styles = createStyles({ note: { flex: 1 } });
