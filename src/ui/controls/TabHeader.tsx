import type { ReactNode } from 'react';
import { View } from 'react-native';
import { createStyles } from '../createStyles';
import { useSafeInsets } from '../safeArea';
import { Text } from '../Text';
import { colors, space } from '../theme';
import { ConnectionWaitLine, useConnectionWait } from './connectionWait';

interface TabHeaderProps {
  readonly title: string;
  /** A button at the right. */
  readonly children?: ReactNode;
}

/** The header of a tab. Also says when the app waits for the connection. */
export function TabHeader({ title, children }: TabHeaderProps) {
  const { top } = useSafeInsets();
  return (
    <View style={[styles.header, { paddingTop: top + space.md }]}>
      <View style={styles.texts}>
        <Text role="heading" maxFontSizeMultiplier={1.5} style={styles.title}>
          {title}
        </Text>
        {useConnectionWait() && (
          <View style={styles.wait}>
            <ConnectionWaitLine />
          </View>
        )}
      </View>
      {children}
    </View>
  );
}

const styles = createStyles({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingHorizontal: space.lg,
    paddingBottom: space.sm,
  },
  // As high as a button, so that the titles of all tabs stand at the same place.
  texts: { flex: 1, minWidth: 0, minHeight: 36, justifyContent: 'center' },
  title: { color: colors.text, fontSize: 24, fontWeight: '700' },
  /** Reaches into the space below, as everything there would move otherwise. */
  wait: { marginBottom: -6 },
});
