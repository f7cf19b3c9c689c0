import { useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import {
  type NativeScrollEvent,
  type NativeSyntheticEvent,
  Pressable,
  ScrollView,
  useWindowDimensions,
  View,
} from 'react-native';
import type { CallTile } from '../../calls/callTiles';
import { hasSeveralCameras } from '../../platform/capture/camera';
import { isEnlarged, watchPinchZoom } from '../../platform/screen/pinchZoom';
import { useIsForeground } from '../../state/hooks/useIsForeground';
import { useLatest } from '../../state/hooks/useLatest';
import { describedBy, heldByFinger, pressOnMenuKey } from '../browserProps';
import { HitArea } from '../controls/HitArea';
import { type PeerAvatarSources, peerAvatar } from '../controls/peerAvatar';
import { SpokenHint } from '../controls/SpokenHint';
import { createStyles } from '../createStyles';
import { Icon } from '../Icon';
import { useSafeInsets } from '../safeArea';
import { colors, iconSize } from '../theme';
import { tileSpokenName } from './callTexts';
import type { CallView } from './callView';
import { DEFAULT_ASPECT, displayAspect, STAGE_PAD_X, type StageRect, stageLayout } from './stageLayout';
import { VideoTile } from './VideoTile';

/** Assumed size of the own camera's video until its first frame has arrived. */
const OWN_CAMERA = { width: 640, height: 480 };
/** Tiles don't move for a smaller relative change of a video's aspect ratio. */
const SAME_SHAPE = 0.005;

interface Size {
  readonly width: number;
  readonly height: number;
}

interface CallStageProps {
  readonly tiles: readonly CallTile[];
  readonly fullTile: CallTile | undefined;
  readonly view: CallView;
  readonly avatars: PeerAvatarSources;
  readonly onFlipCamera: () => void;
}

/** Includes the track, since a new track may have another aspect ratio. */
const frameKey = ({ id, trackId }: CallTile) => `${id}:${trackId ?? ''}`;

function useFrameSizes() {
  const [sizes, setSizes] = useState<ReadonlyMap<string, Size>>(new Map());
  const note = (tile: CallTile, width: number, height: number) =>
    setSizes((known) => {
      const key = frameKey(tile);
      const before = known.get(key);
      const turned = before && Math.abs(width / height / (before.width / before.height) - 1);
      if (turned !== undefined && turned < SAME_SHAPE) return known;
      return new Map(known).set(key, { width, height });
    });
  const aspectOf = (tile: CallTile, windowLandscape: boolean): number | null => {
    if (!tile.stream) return null;
    const { isSelf = false } = tile;
    const size = sizes.get(frameKey(tile));
    const own = isSelf ? displayAspect(OWN_CAMERA, { isSelf, windowLandscape }) : null;
    // Browsers report the own camera's size as it is shown, so `isSelf` must not turn it once more.
    return (size && displayAspect(size, { isSelf: false, windowLandscape })) ?? own ?? DEFAULT_ASPECT;
  };
  return { note, aspectOf };
}

/**
 * The size of the stage. Each orientation remembers its measured one, so that the first frame after a turn is laid out
 * correctly. A full-screen video has the whole window, and its size needs no measuring: that may come before the window
 * is known to have been turned.
 */
function useStageSize(isFull: boolean, landscape: boolean) {
  const { width, height } = useWindowDimensions();
  const [sizes, setSizes] = useState<ReadonlyMap<boolean, Size>>(new Map());
  const size = isFull
    ? { width, height }
    : (sizes.get(landscape) ?? { width, height: Math.round(0.6 * height) });
  const measure = (next: Size) =>
    setSizes((known) => {
      const before = known.get(landscape);
      const isSame = before?.width === next.width && before.height === next.height;
      if (isFull || isSame) return known;
      return new Map(known).set(landscape, { width: next.width, height: next.height });
    });
  return { size, measure };
}

/** Scrolls to the top while one tile fills the stage, and back to the former place afterwards. */
function useScrollPlace(view: CallView, isFull: boolean) {
  const scroller = useRef<ScrollView>(null);
  useLayoutEffect(() => {
    const y = isFull ? 0 : view.get().scrolledTo;
    const go = () => scroller.current?.scrollTo({ y, animated: false });
    go();
    // Scrolls again in the next frame: before, the content may not have been long enough.
    const frame = requestAnimationFrame(go);
    return () => cancelAnimationFrame(frame);
  }, [view, isFull]);
  const full = useLatest(isFull);
  const onScroll = ({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) => {
    if (!full.current) view.setScrolledTo(nativeEvent.contentOffset.y);
  };
  return { scroller, onScroll };
}

/** Whether the phone has more than one camera. Checked each time the own camera is turned on. */
function useSeveralCameras(isOn: boolean): boolean {
  const [several, setSeveral] = useState(false);
  useEffect(() => {
    if (isOn) void hasSeveralCameras().then(setSeveral);
  }, [isOn]);
  return several;
}

/** The tiles of a call in which somebody sends video. */
export function CallStage({ tiles, fullTile, view, avatars, onFlipCamera }: CallStageProps) {
  const { width, height } = useWindowDimensions();
  const landscape = width > height;
  const isFull = fullTile !== undefined;
  const isForeground = useIsForeground();
  const { size, measure } = useStageSize(isFull, landscape);
  const { note, aspectOf } = useFrameSizes();
  const { scroller, onScroll } = useScrollPlace(view, isFull);
  const canFlip = useSeveralCameras(tiles.some(({ isSelf }) => isSelf));
  useEffect(() => (isFull ? watchPinchZoom() : undefined), [isFull]);
  const inset = isFull ? 0 : STAGE_PAD_X;
  const { rects, contentH } = stageLayout(
    { w: size.width - 2 * inset, h: size.height },
    tiles.map((tile) => ({ id: tile.id, kind: tile.kind, aspect: aspectOf(tile, landscape) })),
    { landscape, fullId: fullTile?.id ?? null, parkBelow: Math.max(width, height) },
  );
  return (
    <View style={styles.stage} onLayout={({ nativeEvent }) => measure(nativeEvent.layout)}>
      <ScrollView ref={scroller} scrollEventThrottle={100} onScroll={onScroll} style={styles.scroll}>
        <View style={[styles.content, { height: contentH, marginHorizontal: inset }]}>
          {tiles.map((tile) => {
            const rect = rects.get(tile.id);
            return (
              rect && (
                <StageTile
                  key={tile.id}
                  tile={tile}
                  rect={rect}
                  full={tile === fullTile}
                  covered={isFull && tile !== fullTile}
                  render={isForeground}
                  view={view}
                  avatars={avatars}
                  onFrameSize={(w, h) => note(tile, w, h)}
                  onFlipCamera={canFlip ? onFlipCamera : undefined}
                />
              )
            );
          })}
        </View>
      </ScrollView>
    </View>
  );
}

interface StageTileProps extends Pick<CallStageProps, 'view' | 'avatars'> {
  readonly onFlipCamera?: (() => void) | undefined;
  readonly tile: CallTile;
  readonly rect: StageRect;
  readonly full: boolean;
  /** Another tile fills the stage. */
  readonly covered: boolean;
  readonly render: boolean;
  readonly onFrameSize: (width: number, height: number) => void;
}

function StageTile(props: StageTileProps) {
  const { tile, rect, full, covered, render, view, avatars, onFrameSize, onFlipCamera } = props;
  const { id, userId, avatarId, stream, videoHidden = false, isSelf = false } = tile;
  const { top, right } = useSafeInsets();
  const canHide = !isSelf && (stream !== null || videoHidden);
  const isBig = rect.w >= 120 && rect.h >= 90;
  const openSheet = canHide
    ? () => {
        // A finger that rests on an enlarged video is about to move it, and the sheet would be off the screen.
        if (!isEnlarged()) view.setSheet(id);
      }
    : undefined;
  const press = () => {
    if (full) view.toggleChrome();
    else if (stream) view.open(id);
    else if (videoHidden) view.setSheet(id);
  };
  const spoken = tileSpokenName(tile);
  const isButton = stream !== null || videoHidden;
  const hintId = useId();
  const hint = full ? 'Shows or hides the call controls' : stream ? 'Opens full screen' : undefined;
  return (
    <View
      aria-hidden={covered}
      style={[styles.place, { left: rect.x, top: rect.y, width: rect.w, height: rect.h }]}
    >
      <Pressable
        role={isButton ? 'button' : 'img'}
        aria-label={full ? `${spoken}, full screen` : spoken}
        accessibilityHint={hint}
        {...describedBy(hint && hintId)}
        disabled={!isButton}
        onPress={press}
        onLongPress={openSheet}
        {...pressOnMenuKey(openSheet)}
        style={[styles.touch, heldByFinger]}
      >
        <VideoTile
          tile={tile}
          avatar={peerAvatar(userId, avatarId, avatars)}
          render={render}
          large={full || rect.h >= 220}
          full={full}
          showExpand={!full && isBig}
          onFrameSize={onFrameSize}
        />
        <SpokenHint id={hintId} text={hint} />
      </Pressable>
      {onFlipCamera && isSelf && render && stream && (full || isBig) && (
        <Pressable
          role="button"
          aria-label="Switch camera"
          testID="flip-camera"
          onPress={onFlipCamera}
          style={({ pressed }) => [
            styles.flip,
            // Below the bar.
            full && { top: top + 60, right: right + 12 },
            pressed && styles.pressed,
          ]}
        >
          <HitArea x={8} y={8} />
          <Icon name="cameraFlip" size={iconSize.sm} color={colors.onAccent} />
        </Pressable>
      )}
    </View>
  );
}

const styles = createStyles({
  stage: { flex: 1, minHeight: 0 },
  scroll: { flex: 1 },
  // The tiles that wait below a full-screen video must not make it scroll.
  content: { overflow: 'hidden' },
  place: { position: 'absolute' },
  touch: { flex: 1 },
  flip: {
    position: 'absolute',
    top: 6,
    right: 6,
    width: 32,
    height: 32,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 16,
    backgroundColor: colors.mediaPlate,
  },
  pressed: { opacity: 0.7 },
});
