import { Pressable, StyleSheet } from 'react-native';
import { Text } from '../Text';
import { colors, radius, space, touch, typeScale } from '../theme';

const tones = {
  accent: { backgroundColor: colors.accent, color: colors.onAccent },
  danger: { backgroundColor: colors.danger, color: colors.onAccent },
  plain: { backgroundColor: colors.bgInput, color: colors.text },
  /** Text alone, beside the button that matters. */
  quiet: { backgroundColor: 'transparent', color: colors.text },
} as const;

/** On the coloured bubble of an own message. */
const tonesOnBubble = {
  ...tones,
  accent: { backgroundColor: colors.text, color: colors.accentDeep },
  plain: { backgroundColor: 'rgba(255,255,255,0.18)', color: colors.onAccent },
} as const;

interface ActionButtonProps {
  readonly label: string;
  /** What a screen reader says, where the label alone says too little. */
  readonly spoken?: string;
  readonly tone?: keyof typeof tones;
  readonly onBubble?: boolean;
  /** Takes the room that is left in its row, rather than that of its label. */
  readonly wide?: boolean;
  readonly disabled?: boolean;
  /** What it does is under way. */
  readonly busy?: boolean;
  readonly testID?: string;
  readonly onPress?: () => void;
}

/** A button that says in words what it does: in a card, a small sheet or an empty list. */
export function ActionButton({
  label,
  spoken,
  tone = 'accent',
  onBubble = false,
  wide = false,
  busy = false,
  disabled = busy,
  testID,
  onPress,
}: ActionButtonProps) {
  const { backgroundColor, color } = (onBubble ? tonesOnBubble : tones)[tone];
  const weighty = tone === 'accent' || tone === 'danger';
  return (
    <Pressable
      role="button"
      aria-label={spoken}
      aria-busy={busy}
      aria-disabled={disabled}
      testID={testID}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        weighty && styles.weighty,
        { backgroundColor },
        wide && styles.wide,
        disabled ? styles.disabled : pressed && styles.pressed,
      ]}
    >
      <Text numberOfLines={2} style={[styles.label, { color }, weighty && styles.weightyLabel]}>
        {label}
      </Text>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    minHeight: touch.min,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: space.lg,
    borderRadius: radius.sm,
  },
  weighty: { paddingHorizontal: space.xl },
  wide: { flexGrow: 1, flexShrink: 1, flexBasis: 0, minWidth: 0, paddingHorizontal: space.md },
  disabled: { opacity: 0.4 },
  pressed: { opacity: 0.65 },
  label: { fontSize: typeScale.title, fontWeight: '600', textAlign: 'center' },
  weightyLabel: { fontWeight: '700' },
});
