import { memo } from 'react';
import { View } from 'react-native';
import { createStyles } from '../../createStyles';
import { EmojiPicker } from '../../emoji/picker/EmojiPicker';
import { useHeldFocus } from '../../overlays/useHeldFocus';
import { useSafeInsets } from '../../safeArea';
import { useThread, useThreadState } from '../threadContext';
import { useEmojiPanelHeight } from './composerLift';

/** Lies where the keyboard was, so that picking several emoji moves nothing. */
export const EmojiPanel = memo(function EmojiPanel() {
  const isOpen = useThreadState(({ drawer }) => drawer === 'browse');
  return isOpen && <OpenPanel />;
});

function OpenPanel() {
  const { composer } = useThread();
  const { bottom } = useSafeInsets();
  const height = useEmojiPanelHeight();
  // Tab would come here only through the text field, which closes the panel.
  const root = useHeldFocus({ closed: false });
  return (
    <View ref={root} style={[styles.panel, { height, paddingBottom: bottom }]}>
      <EmojiPicker
        showSearch={false}
        onSearch={() => composer.current?.openEmojiSearch()}
        onPick={(emoji) => composer.current?.insertEmoji(emoji)}
      />
    </View>
  );
}

// It makes way for the composer long before that does for it.
const styles = createStyles({ panel: { flexShrink: 100, minHeight: 0 } });
