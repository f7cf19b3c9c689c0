// A text written by somebody. Shows its first lines, and the rest on request.
import { useState } from 'react';
import { Pressable, type StyleProp, type TextStyle, View } from 'react-native';
import { createStyles } from '../createStyles';
import { Text, WrittenText } from '../Text';
import { colors, touch, typeScale } from '../theme';

interface Fold {
  /** The whole text is visible, or was opened and can be scrolled. */
  readonly isWhole: boolean;
  readonly isLong: boolean;
  readonly isOpen: boolean;
  readonly lineHeight: number;
  readonly foldedHeight: number;
  readonly setIsOpen: (open: boolean) => void;
  readonly setHeight: (height: number) => void;
}

export function useFold(lines: number, lineHeight: number): Fold {
  const [isOpen, setIsOpen] = useState(false);
  /** Height of the whole text; null until it is measured. */
  const [height, setHeight] = useState<number | null>(null);
  const foldedHeight = lines * lineHeight;
  const isLong = height !== null && height > foldedHeight + 1;
  const isWhole = isOpen || (height !== null && !isLong);
  return { isWhole, isLong, isOpen, lineHeight, foldedHeight, setIsOpen, setHeight };
}

interface FoldedTextProps {
  readonly fold: Fold;
  readonly style: StyleProp<TextStyle>;
  /** Label of the button that shows the rest. */
  readonly more?: string;
  readonly children: string;
}

export function FoldedText({ fold, style, more = 'Show more', children }: FoldedTextProps) {
  const { isLong, isOpen, lineHeight, foldedHeight, setIsOpen, setHeight } = fold;
  return (
    <View>
      <View style={!isOpen && [styles.folded, { maxHeight: foldedHeight }]}>
        <WrittenText
          selectable
          onLayout={({ nativeEvent }) => setHeight(nativeEvent.layout.height)}
          style={[style, { lineHeight }]}
        >
          {children}
        </WrittenText>
      </View>
      {isLong && (
        <Pressable
          role="button"
          aria-expanded={isOpen}
          onPress={() => setIsOpen(!isOpen)}
          style={({ pressed }) => [styles.toggle, pressed && styles.pressed]}
        >
          <Text style={styles.toggleText}>{isOpen ? 'Show less' : more}</Text>
        </Pressable>
      )}
    </View>
  );
}

const styles = createStyles({
  folded: { overflow: 'hidden' },
  toggle: { minHeight: touch.min, justifyContent: 'center' },
  pressed: { opacity: 0.7 },
  toggleText: { color: colors.accentText, fontSize: typeScale.body, fontWeight: '600' },
});
