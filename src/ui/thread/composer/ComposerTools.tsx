// The buttons inside the composer's field.
import { Pressable, View } from 'react-native';
import { keepsFieldFocus } from '../../browserProps';
import { HitArea } from '../../controls/HitArea';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';
import type { EmojiDrawerState } from './emojiDrawer';

export const TOOL = 40;

const EMOJI_TOOL: Readonly<Record<EmojiDrawerState, string>> = {
  off: 'Pick an emoji',
  browse: 'Show the keyboard',
  search: 'Close emoji search',
};

export function EmojiTool({
  drawer,
  onPress,
}: {
  readonly drawer: EmojiDrawerState;
  readonly onPress: () => void;
}) {
  return (
    <View {...keepsFieldFocus}>
      <IconButton
        name={drawer === 'off' ? 'smile' : 'keyboard'}
        variant="plain"
        size={TOOL}
        accessibilityLabel={EMOJI_TOOL[drawer]}
        testID="composer-emoji"
        onPress={onPress}
      />
    </View>
  );
}

interface MediaToolProps {
  readonly tool: 'attach' | 'camera';
  readonly label: string;
  readonly disabled: boolean;
  readonly busy: boolean;
  readonly onPress: () => void;
}

export const MediaTool = ({ tool, label, disabled, busy, onPress }: MediaToolProps) => (
  <IconButton
    name={tool === 'attach' ? 'paperclip' : 'camera'}
    variant="plain"
    size={TOOL}
    disabled={disabled}
    busy={busy}
    accessibilityLabel={label}
    testID={`composer-${tool}`}
    onPress={onPress}
  />
);

export const FormatTool = ({
  isOpen,
  onPress,
}: {
  readonly isOpen: boolean;
  readonly onPress: () => void;
}) => (
  <Pressable
    role="button"
    aria-label={isOpen ? 'Hide formatting' : 'Show formatting'}
    aria-expanded={isOpen}
    testID="composer-format"
    onPress={onPress}
    style={({ pressed }) => [styles.format, pressed && styles.pressed]}
    {...keepsFieldFocus}
  >
    <HitArea y={4} />
    <Text maxFontSizeMultiplier={1.3} style={[styles.formatText, isOpen && styles.formatOpen]}>
      Aa
    </Text>
  </Pressable>
);

const styles = createStyles({
  format: { minWidth: TOOL, height: TOOL, alignItems: 'center', justifyContent: 'center' },
  formatText: { color: colors.textDim, fontSize: typeScale.title, fontWeight: '600' },
  formatOpen: { color: colors.text },
  pressed: { opacity: 0.65 },
});
