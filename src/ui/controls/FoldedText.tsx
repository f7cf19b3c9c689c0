// Somebody's own words, of which the first lines show, and the rest once the person wants it.
import { useState } from 'react';
import { Pressable, type StyleProp, type TextStyle, View } from 'react-native';
import { createStyles } from '../createStyles';
import { Text, WrittenText } from '../Text';
import { colors, touch, typeScale } from '../theme';

interface Fold {
  /** All of it is on the screen, or was asked for and can be scrolled to. */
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
  /** Of the whole text, once it is known. */
  const [height, setHeight] = useState<number | null>(null);
  const foldedHeight = lines * lineHeight;
  const isLong = height !== null && height > foldedHeight + 1;
  const isWhole = isOpen || (height !== null && !isLong);
  return { isWhole, isLong, isOpen, lineHeight, foldedHeight, setIsOpen, setHeight };
}

interface FoldedTextProps {
  readonly fold: Fold;
  readonly style: StyleProp<TextStyle>;
  /** Leads to the rest. */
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
