import { useId } from 'react';
import { Pressable } from 'react-native';
import { describedBy } from '../browserProps';
import { createStyles } from '../createStyles';
import { Icon, type IconName } from '../Icon';
import { Text } from '../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../theme';
import { HitArea } from './HitArea';
import { SpokenHint } from './SpokenHint';

const tones = {
  accent: { backgroundColor: colors.accent, color: colors.onAccent },
  danger: { backgroundColor: colors.danger, color: colors.onAccent },
  plain: { backgroundColor: colors.bgInput, color: colors.text },
  /** Text only, for the less important button beside another. */
  quiet: { backgroundColor: 'transparent', color: colors.text },
} as const;

/** For buttons on the coloured bubble of the person's own message. */
const tonesOnBubble = {
  ...tones,
  accent: { backgroundColor: colors.text, color: colors.accentDeep },
  plain: { backgroundColor: 'rgba(255,255,255,0.18)', color: colors.onAccent },
} as const;

interface ActionButtonProps {
  readonly label: string;
  /** Label for screen readers, if `label` alone says too little. */
  readonly spoken?: string | undefined;
  /** Read out by screen readers after the label. */
  readonly hint?: string | undefined;
  readonly icon?: IconName;
  readonly tone?: keyof typeof tones;
  readonly onBubble?: boolean;
  /** Lower and round, for a card or a row with other things in it. */
  readonly small?: boolean;
  /** Fills the free width of its row instead of fitting its label. */
  readonly wide?: boolean;
  /** As wide as high, for a single character instead of a word. */
  readonly square?: boolean;
  readonly disabled?: boolean;
  /** The button's action is running. */
  readonly busy?: boolean;
  /** Whether the part that the button opens is open. */
  readonly expanded?: boolean;
  readonly testID?: string;
  readonly onPress?: () => void;
  readonly onLongPress?: (() => void) | undefined;
}

export const SMALL_BUTTON_HEIGHT = 40;

export function ActionButton({
  label,
  spoken,
  hint,
  icon,
  tone = 'accent',
  onBubble = false,
  small = false,
  wide = false,
  square = false,
  busy = false,
  disabled = busy,
  expanded,
  testID,
  onPress,
  onLongPress,
}: ActionButtonProps) {
  const hintId = useId();
  const { backgroundColor, color } = (onBubble ? tonesOnBubble : tones)[tone];
  const weighty = !small && (tone === 'accent' || tone === 'danger');
  return (
    <Pressable
      role="button"
      aria-label={spoken}
      accessibilityHint={hint}
      {...describedBy(hint && hintId)}
      aria-busy={busy}
      aria-disabled={disabled}
      aria-expanded={expanded}
      testID={testID}
      disabled={disabled}
      onPress={onPress}
      onLongPress={onLongPress}
      style={({ pressed }) => [
        styles.button,
        small && styles.small,
        { backgroundColor },
        wide && styles.wide,
        square && styles.square,
        disabled ? styles.disabled : pressed && styles.pressed,
      ]}
    >
      {small && <HitArea y={(touch.min - SMALL_BUTTON_HEIGHT) / 2} />}
      {icon && <Icon name={icon} size={iconSize.sm} color={color} />}
      <Text numberOfLines={2} style={[styles.label, { color }, weighty && styles.weightyLabel]}>
        {label}
      </Text>
      <SpokenHint id={hintId} text={hint} />
    </Pressable>
  );
}

const styles = createStyles({
  button: {
    minHeight: touch.min,
    maxWidth: '100%',
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
    paddingHorizontal: space.lg,
    borderRadius: radius.sm,
  },
  small: { minHeight: SMALL_BUTTON_HEIGHT, flexShrink: 0, paddingHorizontal: 14, borderRadius: radius.pill },
  wide: { flexGrow: 1, flexShrink: 1, flexBasis: 0, minWidth: 'auto', paddingHorizontal: space.md },
  square: { minWidth: touch.min, paddingHorizontal: space.xs },
  disabled: { opacity: 0.4 },
  pressed: { opacity: 0.65 },
  label: { flexShrink: 1, fontSize: typeScale.bodyLg, fontWeight: '600', textAlign: 'center' },
  weightyLabel: { fontWeight: '700' },
});
