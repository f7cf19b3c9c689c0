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

/** With letters of the usual size as high as a button, so that the titles of all tabs stand at the same place. */
const TAB_LINES: object = {
  minHeight: 'calc(28px * min(1.5, var(--letters, 1)) + 14px * var(--letters, 1) - 6px)',
};

const styles = createStyles({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingHorizontal: space.lg,
    paddingBottom: space.sm,
  },
  texts: { flex: 1, minWidth: 0, ...TAB_LINES, justifyContent: 'center' },
  title: { color: colors.text, fontSize: 24, fontWeight: '700' },
  /** Reaches into the space below, as everything there would move otherwise. */
  wait: { marginBottom: -6 },
});
