import { type ReactNode, useEffect } from 'react';
import { ScrollView, View } from 'react-native';
import { usePhone } from '../../phone/usePhone';
import { useFrameFirst } from '../../state/hooks/useFrameFirst';
import { useStore } from '../../state/hooks/useStore';
import { column } from '../column';
import { IconButton } from '../controls/IconButton';
import { createStyles } from '../createStyles';
import { closeWithKeyboard } from '../keyboard/closeWithKeyboard';
import { useKeyboardHeight } from '../keyboard/height';
import { systemKeyboard } from '../keyboard/systemKeyboard';
import { NoticeLine } from '../overlays/NoticeLine';
import { ScreenWindow } from '../overlays/ScreenWindow';
import { useSafeInsets } from '../safeArea';
import { Text } from '../Text';
import { colors, iconSize, space } from '../theme';

interface SettingsScreenProps {
  readonly title: string;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** The frame of each page of the settings, over the whole app. */
export function SettingsScreen({ title, onClose, children }: SettingsScreenProps) {
  const { bottom } = useSafeInsets();
  const keyboard = useKeyboardHeight();
  const isFramed = useFrameFirst();
  const { notices } = usePhone();
  const notice = useStore(notices, (now) => now.notice);
  useEffect(() => systemKeyboard.dismiss, []);
  const close = closeWithKeyboard(onClose);
  return (
    <ScreenWindow label={title} onClose={close}>
      <View style={styles.header}>
        <IconButton
          name="back"
          variant="plain"
          glyphSize={iconSize.lg}
          accessibilityLabel="Back"
          onPress={close}
        />
        <Text role="heading" style={styles.title}>
          {title}
        </Text>
      </View>
      <ScrollView
        style={column.scroller}
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={[
          column.content,
          styles.content,
          { paddingBottom: Math.max(bottom, keyboard) + 32 },
        ]}
      >
        {isFramed && children}
      </ScrollView>
      {/* The app's own notice line lies beneath this window. This one stays clear of the title and the back button. */}
      <NoticeLine
        notice={notice}
        place={{ bottom: Math.max(bottom, keyboard) + space.lg }}
        onDismiss={notices.clear}
      />
    </ScreenWindow>
  );
}

const styles = createStyles({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: space.sm,
    paddingVertical: space.sm,
  },
  title: { flex: 1, minWidth: 0, color: colors.text, fontSize: 20, fontWeight: '700' },
  content: {
    paddingHorizontal: space.lg,
    paddingTop: space.sm,
  },
});
