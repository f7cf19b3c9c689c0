import { type ReactNode, useId } from 'react';
import { Pressable } from 'react-native';
import { describedBy } from '../browserProps';
import { HitArea } from '../controls/HitArea';
import { SpokenHint } from '../controls/SpokenHint';
import { createStyles } from '../createStyles';
import { radius, touch } from '../theme';

const LEAST_SLOP = 4;

interface AvatarButtonProps {
  /** The person's name. */
  readonly label: string;
  /** The handle's number, such as "#1234". */
  readonly tag?: string;
  /** What the dot at the picture tells, for screen readers, unless the text beside it says so. */
  readonly presence?: string;
  /** The picture's diameter. The area that takes presses is never smaller than a finger. */
  readonly size?: number;
  readonly onPress: () => void;
  readonly onLongPress?: () => void;
  readonly children: ReactNode;
}

/** A person's picture that opens their profile. */
export function AvatarButton({
  label,
  tag,
  presence,
  size = touch.min,
  onPress,
  onLongPress,
  children,
}: AvatarButtonProps) {
  const presenceId = useId();
  const slop = Math.max(LEAST_SLOP, (touch.min - size) / 2);
  return (
    <Pressable
      role="button"
      aria-label={`View ${label}'s profile${tag ? `, ${tag}` : ''}`}
      {...describedBy(presence && presenceId)}
      onPress={onPress}
      onLongPress={onLongPress}
      style={({ pressed }) => [styles.picture, pressed && styles.pressed]}
    >
      <HitArea x={slop} y={slop} />
      {children}
      <SpokenHint id={presenceId} text={presence} />
    </Pressable>
  );
}

const styles = createStyles({
  // Gives the focus outline the picture's shape.
  picture: { borderRadius: radius.pill },
  pressed: { opacity: 0.6 },
});
