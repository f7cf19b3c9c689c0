import { Pressable, View } from 'react-native';
import { pressOnSpace } from '../../browserProps';
import { AVATAR_PRESETS, presetOf } from '../../controls/avatarColors';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetHead } from '../../overlays/SheetHead';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, typeScale } from '../../theme';

const TITLE = 'Avatar colour';
const SWATCH = 44;

interface AvatarColourSheetProps {
  readonly current: string | undefined;
  readonly onPick: (id: string) => void;
  readonly onClose: () => void;
}

export function AvatarColourSheet({ current, onPick, onClose }: AvatarColourSheetProps) {
  const chosenId = presetOf(current).id;
  const pick = (id: string) => {
    onClose();
    if (id !== chosenId) onPick(id);
  };
  return (
    <BottomSheet scrollable accessibilityLabel={TITLE} onClose={onClose}>
      <SheetHead title={TITLE} hint="Your initials circle when you have no picture. Friends see it too." />
      <View role="radiogroup" aria-label={TITLE} style={styles.grid}>
        {AVATAR_PRESETS.map(({ id, label, flat }) => {
          const chosen = id === chosenId;
          return (
            <Pressable
              key={id}
              role="radio"
              aria-label={label}
              aria-checked={chosen}
              {...pressOnSpace(() => pick(id))}
              onPress={() => pick(id)}
              style={({ pressed }) => [styles.cell, pressed && styles.pressed]}
            >
              <View style={[styles.swatch, { backgroundColor: flat }, chosen && styles.chosen]}>
                {chosen && <Icon name="check" size={iconSize.md} color={colors.onAccent} />}
              </View>
              <Text numberOfLines={1} style={styles.label}>
                {label}
              </Text>
            </Pressable>
          );
        })}
      </View>
    </BottomSheet>
  );
}

const styles = createStyles({
  grid: { flexDirection: 'row', flexWrap: 'wrap' },
  cell: {
    width: '25%',
    alignItems: 'center',
    gap: space.xs,
    paddingVertical: space.sm,
    borderRadius: radius.md,
    // Drawn inside the button, because the scroller would cut off an outline around it.
    outlineOffset: -2,
  },
  pressed: { backgroundColor: colors.bgElevated },
  swatch: {
    width: SWATCH,
    height: SWATCH,
    borderRadius: SWATCH / 2,
    alignItems: 'center',
    justifyContent: 'center',
  },
  chosen: { borderWidth: 3, borderColor: colors.text },
  label: { maxWidth: '100%', color: colors.textDim, fontSize: typeScale.meta },
});
