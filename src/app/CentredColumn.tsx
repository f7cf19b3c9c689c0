import type { ReactNode } from 'react';
import { ScrollView, View } from 'react-native';
import { createStyles } from '../ui/createStyles';
import { useKeyboardHeight } from '../ui/keyboard/height';
import { useSafeInsets } from '../ui/safeArea';
import { colors, space } from '../ui/theme';

/** The one scrolling column of a screen outside the shell: centred while it fits, and clear of the keyboard. */
export function CentredColumn({ children }: { children: ReactNode }) {
  const { top, bottom } = useSafeInsets();
  return (
    <View style={[styles.screen, { paddingBottom: useKeyboardHeight() }]}>
      <ScrollView
        style={styles.scroll}
        contentContainerStyle={[
          styles.content,
          { paddingTop: top + space.xl, paddingBottom: bottom + space.xl },
        ]}
        keyboardShouldPersistTaps="handled"
      >
        <View style={styles.column}>{children}</View>
      </ScrollView>
    </View>
  );
}

const styles = createStyles({
  screen: { flex: 1, backgroundColor: colors.bg },
  scroll: { flex: 1 },
  content: { flexGrow: 1, justifyContent: 'center', paddingHorizontal: space.xl },
  column: { width: '100%', maxWidth: 400, alignSelf: 'center', gap: space.md },
});
