import { useState } from 'react';
import {
  type GestureResponderEvent,
  PanResponder,
  useWindowDimensions,
  View,
  type ViewStyle,
} from 'react-native';
import { coverCrop, type SquareCrop, shiftCrop } from '../../../media/avatar/crop';
import type { Size } from '../../../platform/mediaFiles/pictures';
import { useLatest } from '../../../state/hooks/useLatest';
import { useObjectUrl } from '../../../state/hooks/useObjectUrl';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { ScreenWindow } from '../../overlays/ScreenWindow';
import { SheetHead } from '../../overlays/SheetHead';
import { useSafeInsets } from '../../safeArea';
import { colors, space } from '../../theme';
import { Picture } from '../../thread/media/Picture';

const TITLE = 'Choose what shows';
const STEP = 1.25;
/** Height kept free for the heading and the buttons. */
const AROUND = 250;

/** The middle of all fingers, and the distance between the first two. */
function fingersOf({ nativeEvent: { touches } }: GestureResponderEvent) {
  const [one, two] = touches;
  const middle = (key: 'pageX' | 'pageY') =>
    touches.reduce((sum, touch) => sum + touch[key], 0) / touches.length;
  const spread = one && two ? Math.hypot(one.pageX - two.pageX, one.pageY - two.pageY) : 1;
  return { count: touches.length, x: middle('pageX'), y: middle('pageY'), spread };
}

interface SquareChooserProps {
  readonly picture: Blob;
  readonly size: Size;
  /** Null if the person cancels. */
  readonly onChoose: (square: SquareCrop | null) => void;
}

/** Lets the person move and zoom a picture beneath the square that becomes their profile picture. */
export function SquareChooser({ picture, size, onChoose }: SquareChooserProps) {
  const url = useObjectUrl(picture);
  const { width, height } = useWindowDimensions();
  const { bottom } = useSafeInsets();
  const [square, setSquare] = useState(() => coverCrop(size));
  const side = Math.max(120, Math.min(width - 2 * space.lg, height - AROUND));
  const zoomBy = (zoom: number) => setSquare((now) => shiftCrop(now, { x: 0, y: 0, zoom }, size));

  const follow = useLatest((x: number, y: number, zoom: number) =>
    setSquare((now) => {
      const scale = now.size / side;
      return shiftCrop(now, { x: x * scale, y: y * scale, zoom }, size);
    }),
  );
  const [gesture] = useState(() => {
    let before: ReturnType<typeof fingersOf> | null = null;
    return PanResponder.create({
      onStartShouldSetPanResponder: () => true,
      onPanResponderGrant: (event) => {
        before = fingersOf(event);
      },
      onPanResponderMove(event) {
        const now = fingersOf(event);
        // When a finger is added or lifted, the middle jumps without any movement.
        if (before?.count === now.count) {
          follow.current(now.x - before.x, now.y - before.y, now.spread / before.spread);
        }
        before = now;
      },
    });
  });

  const scale = side / square.size;
  const place = {
    left: -square.x * scale,
    top: -square.y * scale,
    width: size.w * scale,
    height: size.h * scale,
  };
  return (
    <ScreenWindow label={TITLE} onClose={() => onChoose(null)}>
      <View style={[styles.body, { paddingBottom: bottom + space.lg }]}>
        <SheetHead title={TITLE} hint="Drag the picture to move it. Two fingers make it larger or smaller." />
        <View style={styles.middle}>
          <View
            role="img"
            aria-label="The picture you chose"
            testID="square-chooser"
            style={[styles.frame, keepsTouch, { width: side, height: side }]}
            {...gesture.panHandlers}
          >
            <View style={[styles.picture, place]}>{url && <Picture url={url} fit="cover" />}</View>
            <View style={[styles.round, { borderRadius: side / 2 }]} />
          </View>
          <View style={styles.buttons}>
            <ActionButton wide tone="plain" label="Smaller" onPress={() => zoomBy(1 / STEP)} />
            <ActionButton wide tone="plain" label="Larger" onPress={() => zoomBy(STEP)} />
          </View>
        </View>
        <View style={styles.buttons}>
          <ActionButton wide tone="quiet" label="Cancel" onPress={() => onChoose(null)} />
          <ActionButton wide label="Use picture" onPress={() => onChoose(square)} />
        </View>
      </View>
    </ScreenWindow>
  );
}

/** Keeps the browser from scrolling or zooming with these touches. */
const keepsTouch = { touchAction: 'none' } as ViewStyle;

const styles = createStyles({
  body: { flex: 1, gap: space.md, padding: space.lg },
  middle: { flex: 1, justifyContent: 'center', gap: space.md },
  frame: { alignSelf: 'center', overflow: 'hidden', backgroundColor: colors.bgSunken },
  picture: { position: 'absolute' },
  round: {
    position: 'absolute',
    top: 0,
    right: 0,
    bottom: 0,
    left: 0,
    pointerEvents: 'none',
    boxShadow: `0 0 0 999px ${colors.scrimHeavy}`,
  },
  buttons: { flexDirection: 'row', gap: space.md },
});
