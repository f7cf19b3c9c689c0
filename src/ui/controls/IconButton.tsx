import { useId } from 'react';
import { Pressable, View } from 'react-native';
import { unreadBadgeText, unreadSpoken } from '../../vocabulary/chat/unread';
import { describedBy } from '../browserProps';
import { createStyles } from '../createStyles';
import { Icon, type IconName } from '../Icon';
import { Text } from '../Text';
import { badgeFill, badge as badgeSize, colors, iconSize, radius, typeScale } from '../theme';
import { BadgeText } from './BadgeText';
import { HitArea } from './HitArea';
import { hitSlopFor } from './hitSlop';
import { SpokenHint } from './SpokenHint';

const BADGE_RING = 2;

const variants = {
  ghost: { backgroundColor: colors.bgElevated, glyph: colors.textDim },
  plain: { backgroundColor: 'transparent', glyph: colors.textDim },
  accent: { backgroundColor: colors.accent, glyph: colors.onAccent },
  success: { backgroundColor: colors.success, glyph: colors.onAccent },
  danger: { backgroundColor: colors.danger, glyph: colors.onAccent },
} as const;

interface IconButtonProps {
  name: IconName;
  /** A word of up to four letters in place of the icon: the button doesn't grow, which would move its neighbours. */
  text?: string | undefined;
  variant?: keyof typeof variants;
  size?: number;
  glyphSize?: number;
  disabled?: boolean;
  /** Ignores presses for now, but keeps the focus. */
  busy?: boolean;
  expanded?: boolean;
  /** A count, drawn at the corner and read out after the label. */
  badge?: number;
  badgeMentions?: number;
  accessibilityLabel: string;
  accessibilityHint?: string;
  testID?: string;
  /** Needed where the button opens another screen: by it, the focus finds the way back. */
  nativeID?: string;
  onPress?: () => void;
}

export function IconButton({
  name,
  text,
  variant = 'ghost',
  size = 36,
  glyphSize = iconSize.md,
  disabled = false,
  busy = false,
  expanded,
  badge = 0,
  badgeMentions = 0,
  accessibilityLabel,
  accessibilityHint,
  testID,
  nativeID,
  onPress,
}: IconButtonProps) {
  const hintId = useId();
  const { backgroundColor, glyph } = variants[variant];
  const totals = { count: badge, mentions: badgeMentions };
  const slop = hitSlopFor(size);
  return (
    <Pressable
      role="button"
      aria-label={badge ? `${accessibilityLabel}, ${unreadSpoken(totals)}` : accessibilityLabel}
      aria-disabled={disabled}
      aria-busy={busy}
      aria-expanded={expanded}
      accessibilityHint={accessibilityHint}
      {...describedBy(accessibilityHint && hintId)}
      testID={testID}
      nativeID={nativeID}
      disabled={disabled}
      onPress={busy ? undefined : onPress}
      style={({ pressed }) => [
        styles.button,
        { width: size, height: size, borderRadius: size / 2, backgroundColor },
        disabled || busy ? styles.disabled : pressed && styles.pressed,
      ]}
    >
      <HitArea x={slop} y={slop} />
      {text === undefined ? (
        <Icon name={name} size={glyphSize} color={glyph} />
      ) : (
        <Text maxFontSizeMultiplier={1.1} style={[styles.text, { color: glyph }]}>
          {text}
        </Text>
      )}
      {badge > 0 && (
        <View style={[styles.badge, { backgroundColor: badgeFill(badgeMentions) }]}>
          <BadgeText>{unreadBadgeText(totals)}</BadgeText>
        </View>
      )}
      <SpokenHint id={hintId} text={accessibilityHint} />
    </Pressable>
  );
}

const styles = createStyles({
  button: { alignItems: 'center', justifyContent: 'center', flexShrink: 0 },
  text: { fontSize: typeScale.body, fontWeight: '700' },
  disabled: { opacity: 0.35 },
  pressed: { opacity: 0.65 },
  badge: {
    position: 'absolute',
    top: -3,
    right: -3,
    minWidth: badgeSize.fill + 2 * BADGE_RING,
    height: badgeSize.fill + 2 * BADGE_RING,
    paddingHorizontal: badgeSize.padH,
    borderRadius: radius.pill,
    borderWidth: BADGE_RING,
    borderColor: colors.bg,
    alignItems: 'center',
    justifyContent: 'center',
    pointerEvents: 'none',
  },
});
