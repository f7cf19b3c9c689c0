import { useEffect, useRef } from 'react';
import { Pressable, useWindowDimensions, View } from 'react-native';
import type { CallTile } from '../../calls/callTiles';
import { orientationLock } from '../../platform/screen/orientation';
import { HitArea } from '../controls/HitArea';
import { createStyles } from '../createStyles';
import { Icon } from '../Icon';
import { NewlyShown } from '../overlays/NewlyShown';
import { useSafeInsets } from '../safeArea';
import { Text } from '../Text';
import { colors, iconSize, radius, space, typeScale } from '../theme';
import { connStateLabel } from './callTexts';
import { ConnectionNote, MicOffMark } from './PersonMarks';

interface FullTileBarProps {
  readonly tile: CallTile;
  readonly chromeHidden: boolean;
  readonly onLeave: () => void;
}

/** The bar over a full-screen video. While its buttons are hidden, it still tells of a bad connection. */
export function FullTileBar({ tile, chromeHidden, onLeave }: FullTileBarProps) {
  const { top, right, left } = useSafeInsets();
  const turn = useRotateLock();
  const place = { top: top + space.sm, left: left + space.md };
  if (chromeHidden) {
    return (
      connStateLabel(tile.connState) && (
        <View style={[styles.plate, styles.alone, place]}>
          <ConnectionNote state={tile.connState} />
        </View>
      )
    );
  }
  return (
    <NewlyShown question style={[styles.bar, place, { right: right + space.md }]}>
      <Pressable
        role="button"
        aria-label="Back to everyone"
        onPress={onLeave}
        style={({ pressed }) => [styles.back, pressed && styles.pressed]}
      >
        <HitArea x={2} y={2} />
        <Icon name="back" size={iconSize.lg} color={colors.onAccent} />
      </Pressable>
      <View style={[styles.plate, styles.title]}>
        <Text numberOfLines={1} style={styles.name}>
          {tile.name}
        </Text>
        {tile.micOff && <MicOffMark />}
        <ConnectionNote state={tile.connState} />
      </View>
      <View style={styles.end}>{turn && <RotateButton turn={turn} />}</View>
    </NewlyShown>
  );
}

function RotateButton({ turn }: { readonly turn: NonNullable<ReturnType<typeof useRotateLock>> }) {
  const { fontScale } = useWindowDimensions();
  return (
    <Pressable
      role="button"
      aria-label={`Rotate to ${turn.target}`}
      onPress={turn.lock}
      style={({ pressed }) => [styles.plate, styles.rotate, pressed && styles.pressed]}
    >
      <Icon name="rotate" size={iconSize.sm} color={colors.onAccent} />
      {/* With very large letters, this word would leave no room for the name. */}
      {fontScale <= 1.3 && <Text style={styles.name}>Rotate</Text>}
    </Pressable>
  );
}

/**
 * Turns the screen to the other orientation and keeps it there until the component unmounts. Null where the device
 * can't.
 */
function useRotateLock() {
  const { width, height } = useWindowDimensions();
  const hasLocked = useRef(false);
  useEffect(
    () => () => {
      if (hasLocked.current) orientationLock.unlock();
    },
    [],
  );
  if (!orientationLock.canLock()) return null;
  const target = width > height ? 'portrait' : 'landscape';
  return {
    target,
    lock() {
      hasLocked.current = true;
      void orientationLock.lock(target);
    },
  } as const;
}

const styles = createStyles({
  bar: {
    position: 'absolute',
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    pointerEvents: 'box-none',
  },
  back: {
    width: 44,
    height: 44,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 22,
    backgroundColor: colors.mediaPlate,
  },
  pressed: { opacity: 0.7 },
  plate: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    paddingHorizontal: space.md,
    paddingVertical: 6,
    borderRadius: radius.pill,
    backgroundColor: colors.mediaPlate,
  },
  alone: { position: 'absolute', pointerEvents: 'none' },
  title: { flexShrink: 1, minWidth: 0, pointerEvents: 'none' },
  end: { flexGrow: 1, flexDirection: 'row', justifyContent: 'flex-end', pointerEvents: 'box-none' },
  rotate: { minHeight: 44 },
  name: { flexShrink: 1, color: colors.onAccent, fontSize: typeScale.bodyLg, fontWeight: '600' },
});
