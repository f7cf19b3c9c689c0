import { useEffect, useRef } from 'react';
import { Pressable, View } from 'react-native';
import { announce } from '../../platform/screen/announce';
import { HitArea } from '../controls/HitArea';
import { createStyles } from '../createStyles';
import { Icon } from '../Icon';
import { Text } from '../Text';
import { colors, iconSize, space, touch, typeScale } from '../theme';

const HANG_UP = 36;

interface CallBarProps {
  /** The state of the call, such as "Connecting…". */
  readonly label: string;
  readonly title: string | null;
  /** Height of the system's status bar. */
  readonly topInset: number;
  readonly onReturn: () => void;
  readonly onLeave: () => void;
}

/** Shows the running call while the person uses the rest of the app. */
export function CallBar({ label, title, topInset, onReturn, onLeave }: CallBarProps) {
  // The title is left out: it may say that a friend has left, which `CallLayer` announces already.
  const spoken = useRef(label);
  useEffect(() => {
    if (spoken.current !== label) announce(label);
    spoken.current = label;
  }, [label]);
  return (
    <View testID="call-bar" style={[styles.bar, { paddingTop: topInset }]}>
      <Pressable
        role="button"
        aria-label={`Return to call. ${title ? `${label}, ${title}` : label}`}
        onPress={onReturn}
        style={({ pressed }) => [styles.main, pressed && styles.pressed]}
      >
        <View style={styles.dot} />
        <View style={styles.texts}>
          <Text numberOfLines={1} style={styles.label}>
            {label}
          </Text>
          {title !== null && (
            <Text numberOfLines={1} style={styles.title}>
              {title}
            </Text>
          )}
        </View>
        <Text style={styles.label}>Return</Text>
      </Pressable>
      <Pressable
        role="button"
        aria-label="Leave call"
        onPress={onLeave}
        style={({ pressed }) => [styles.hangUp, pressed && styles.pressed]}
      >
        <HitArea x={6} y={6} />
        <Icon name="hangup" size={iconSize.sm} color={colors.onAccent} />
      </Pressable>
    </View>
  );
}

const styles = createStyles({
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    borderBottomWidth: 2,
    borderBottomColor: colors.success,
    backgroundColor: colors.bgElevated,
  },
  main: {
    flex: 1,
    minWidth: 0,
    minHeight: touch.min,
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    paddingLeft: space.lg,
    paddingRight: space.sm,
  },
  dot: { width: 8, height: 8, borderRadius: 4, backgroundColor: colors.success },
  texts: { flex: 1, minWidth: 0 },
  label: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '700' },
  title: { color: colors.textDim, fontSize: typeScale.meta },
  hangUp: {
    width: HANG_UP,
    height: HANG_UP,
    margin: (touch.min - HANG_UP) / 2,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: HANG_UP / 2,
    backgroundColor: colors.danger,
  },
  pressed: { opacity: 0.75 },
});
