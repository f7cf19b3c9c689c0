import { memo } from 'react';
import { View } from 'react-native';
import { hasKeyboard } from '../../browserProps';
import { createStyles } from '../../createStyles';
import { EmojiPicker } from '../../emoji/picker/EmojiPicker';
import { useHeldFocus } from '../../overlays/useHeldFocus';
import { useSafeInsets } from '../../safeArea';
import { useThread, useThreadState } from '../threadContext';
import { useEmojiPanelHeight } from './composerLift';

/** Takes the place of the keyboard, so that nothing moves while several emoji are picked. */
export const EmojiPanel = memo(function EmojiPanel() {
  const isOpen = useThreadState(({ drawer }) => drawer === 'browse');
  return isOpen && <OpenPanel />;
});

function OpenPanel() {
  const { composer } = useThread();
  const { bottom } = useSafeInsets();
  const height = useEmojiPanelHeight();
  // Moves the focus here. With Tab, the person would get here only through the text field, which closes the panel.
  const root = useHeldFocus({ closed: false });
  return (
    <View
      ref={root}
      role="group"
      aria-label="Emoji"
      style={[styles.panel, { height, paddingBottom: bottom }]}
    >
      <EmojiPicker
        showSearch={false}
        onSearch={() => composer.current?.openEmojiSearch()}
        onPick={(emoji) => {
          composer.current?.insertEmoji(emoji);
          if (hasKeyboard) composer.current?.field.focus();
        }}
      />
    </View>
  );
}

// In a low window, the panel shrinks long before the composer does.
const styles = createStyles({ panel: { flexShrink: 100, minHeight: 0 } });
