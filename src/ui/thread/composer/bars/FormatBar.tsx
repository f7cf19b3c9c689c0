import { memo } from 'react';
import { Pressable, type TextStyle } from 'react-native';
import { BarScroller, composerBar } from '../../../controls/BarScroller';
import { HitArea } from '../../../controls/HitArea';
import { createStyles } from '../../../createStyles';
import { Text } from '../../../Text';
import { colors, MONOSPACE, radius, space, typeScale } from '../../../theme';
import type { FormatId } from '../../body/markupActions';

interface FormatButton {
  readonly id: FormatId;
  readonly label: string;
  readonly spoken: string;
  readonly style?: TextStyle;
}

const mono: TextStyle = { fontFamily: MONOSPACE };

const FORMAT_BUTTONS: readonly FormatButton[] = [
  { id: 'bold', label: 'B', spoken: 'Bold', style: { fontWeight: '700' } },
  { id: 'italic', label: 'I', spoken: 'Italic', style: { fontStyle: 'italic' } },
  { id: 'underline', label: 'U', spoken: 'Underline', style: { textDecorationLine: 'underline' } },
  { id: 'strike', label: 'S', spoken: 'Strikethrough', style: { textDecorationLine: 'line-through' } },
  { id: 'code', label: 'Code', spoken: 'Inline code', style: mono },
  { id: 'codeblock', label: 'Block', spoken: 'Code block', style: mono },
  { id: 'quote', label: 'Quote', spoken: 'Quote' },
  { id: 'spoiler', label: 'Spoiler', spoken: 'Spoiler' },
  { id: 'link', label: 'Link', spoken: 'Link' },
];

/** Marks up the selected text of the composer. */
export const FormatBar = memo(function FormatBar({ onApply }: { readonly onApply: (id: FormatId) => void }) {
  return (
    <BarScroller style={composerBar} contentStyle={styles.buttons}>
      {FORMAT_BUTTONS.map(({ id, label, spoken, style }) => (
        <Pressable
          key={id}
          role="button"
          aria-label={spoken}
          onPress={() => onApply(id)}
          style={({ pressed }) => [styles.button, pressed && styles.pressed]}
        >
          <HitArea x={4} y={7} />
          <Text style={[styles.label, style]}>{label}</Text>
        </Pressable>
      ))}
    </BarScroller>
  );
});

const styles = createStyles({
  // Tall enough for the touch areas, which a scroller cuts off at its edge.
  buttons: { gap: space.sm, paddingHorizontal: space.md, paddingVertical: 7 },
  button: {
    alignItems: 'center',
    justifyContent: 'center',
    minWidth: 40,
    minHeight: 34,
    paddingHorizontal: 10,
    borderRadius: radius.sm,
    backgroundColor: colors.bgInput,
  },
  pressed: { opacity: 0.65 },
  label: { color: colors.text, fontSize: typeScale.bodyLg },
});
