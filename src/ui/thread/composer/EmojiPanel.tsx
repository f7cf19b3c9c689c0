import { memo } from 'react';
import { View } from 'react-native';
import { EmojiPicker } from '../../emoji/picker/EmojiPicker';
import { useSafeInsets } from '../../safeArea';
import { useThread, useThreadState } from '../threadContext';
import { EMOJI_PANEL_HEIGHT } from './composerLift';

/** Lies where the keyboard was, so that picking several emoji moves nothing. */
export const EmojiPanel = memo(function EmojiPanel() {
  const { composer } = useThread();
  const { bottom } = useSafeInsets();
  const isOpen = useThreadState(({ drawer }) => drawer === 'browse');
  if (!isOpen) return null;
  return (
    <View style={{ height: EMOJI_PANEL_HEIGHT + bottom, paddingBottom: bottom }}>
      <EmojiPicker
        showSearch={false}
        onSearch={() => composer.current?.openEmojiSearch()}
        onPick={(emoji) => composer.current?.insertEmoji(emoji)}
      />
    </View>
  );
});
