import { useEffect, useState } from 'react';
import { ActivityIndicator, Pressable, View, type ViewStyle } from 'react-native';
import { systemClock } from '../../../platform/clock';
import { announce } from '../../../platform/screen/announce';
import { useStore } from '../../../state/hooks/useStore';
import { describedBy, heldByFinger, pressedAtOnce } from '../../browserProps';
import { SpokenHint } from '../../controls/SpokenHint';
import { createStyles } from '../../createStyles';
import { LiveView } from '../../device/LiveView';
import { useSafeInsets } from '../../safeArea';
import { Text } from '../../Text';
import { colors, radius, space, touch, typeScale } from '../../theme';
import { RoundButton } from './cameraButtons';
import type { CaptureCamera } from './captureCamera';
import { Plate } from './Plate';
import { formatClock } from './shutterRules';

interface LiveCameraProps {
  readonly camera: CaptureCamera;
  readonly videoAllowed: boolean;
  /** Why a video has no sound. */
  readonly soundNote: string | null;
  readonly onClose: () => void;
  readonly onGallery: () => void;
}

/** The camera's live picture, with the buttons over it. The camera stays open as long as this is mounted. */
export function LiveCamera({ camera, videoAllowed, soundNote, onClose, onGallery }: LiveCameraProps) {
  const { lens, flashOn, live, shutter, notice } = useStore(camera.store);
  const { top, bottom } = useSafeInsets();
  useEffect(() => {
    void camera.open();
    return camera.close;
  }, [camera]);

  const isRecording = shutter.phase === 'recording';
  const isFree = shutter.phase === 'idle' || shutter.phase === 'pressing';
  const said = notice ?? (isRecording ? soundNote : null);
  useEffect(() => {
    if (said) announce(said);
  }, [said]);
  const hint = videoAllowed ? 'Tap for photo, hold for video' : 'Tap for photo';

  return (
    <View style={styles.screen}>
      {live ? (
        <LiveView stream={live.stream} mirrored={lens === 'front'} />
      ) : (
        <View style={styles.opening}>
          <ActivityIndicator aria-label="Opening the camera" size="large" color={colors.accent} />
        </View>
      )}
      <View style={[styles.bar, { paddingTop: top + space.sm }]}>
        <RoundButton name="close" label="Close camera" disabled={isRecording} onPress={onClose} />
        {isRecording && <RecordingClock startedAt={shutter.startedAt} />}
        {lens === 'back' && live?.hasLight ? (
          <RoundButton
            name={flashOn ? 'flash' : 'flashOff'}
            label="Flash"
            checked={flashOn}
            testID="camera-flash"
            onPress={camera.toggleFlash}
          />
        ) : (
          <View style={styles.gap} />
        )}
      </View>
      <View style={[styles.controls, { paddingBottom: bottom + space.xl }]}>
        {said ? <Plate text={said} /> : !isRecording && <Text style={styles.hint}>{hint}</Text>}
        <View style={styles.row}>
          {isRecording ? (
            <View style={styles.gap} />
          ) : (
            <RoundButton
              name="image"
              label="Choose from gallery"
              disabled={!isFree}
              testID="camera-gallery"
              onPress={onGallery}
            />
          )}
          <Shutter
            isRecording={isRecording}
            hint={videoAllowed ? 'Hold to record a video instead.' : undefined}
            disabled={!live}
            onPressIn={camera.press}
            onPressOut={camera.release}
          />
          {isRecording ? (
            <View style={styles.gap} />
          ) : (
            <RoundButton
              name="cameraFlip"
              label={lens === 'back' ? 'Switch to front camera' : 'Switch to back camera'}
              disabled={!isFree}
              testID="camera-flip"
              onPress={camera.flip}
            />
          )}
        </View>
      </View>
    </View>
  );
}

const TICK_MS = 250;

function RecordingClock({ startedAt }: { readonly startedAt: number }) {
  const [now, setNow] = useState(systemClock.now);
  useEffect(() => systemClock.setTicker(TICK_MS, () => setNow(systemClock.now())), []);
  const time = formatClock(now - startedAt);
  return (
    <View role="timer" aria-label={`Recording, ${time}`} testID="camera-clock" style={styles.clock}>
      <View style={styles.dot} />
      <Text aria-hidden style={styles.time}>
        {time}
      </Text>
    </View>
  );
}

interface ShutterProps {
  readonly isRecording: boolean;
  readonly hint?: string;
  readonly disabled: boolean;
  readonly onPressIn: () => void;
  readonly onPressOut: () => void;
}

const SHUTTER_HINT = 'camera-shutter-hint';

/** Reacts when the finger goes down and up, wherever it has slid to by then. */
function Shutter({ isRecording, hint, disabled, onPressIn, onPressOut }: ShutterProps) {
  const spoken = isRecording ? 'Release to stop recording.' : hint;
  return (
    <Pressable
      role="button"
      aria-label={isRecording ? 'Stop recording' : 'Take photo'}
      {...describedBy(spoken && SHUTTER_HINT)}
      disabled={disabled}
      {...pressedAtOnce}
      onPressIn={onPressIn}
      onPressOut={onPressOut}
      testID="camera-shutter"
      style={[
        styles.ring,
        isRecording && styles.ringRecording,
        disabled && styles.notYet,
        keepsTouch,
        heldByFinger,
      ]}
    >
      <View style={isRecording ? styles.square : styles.disc} />
      <SpokenHint id={SHUTTER_HINT} text={spoken} />
    </Pressable>
  );
}

/** Keeps the browser from scrolling when the finger slides off the button. */
const keepsTouch = { touchAction: 'none' } as ViewStyle;

const SHUTTER = 76;
const RING = 5;
const DISC = SHUTTER - 4 * RING;
const SQUARE = SHUTTER / 2.6;

const styles = createStyles({
  screen: { flex: 1, justifyContent: 'space-between' },
  opening: {
    position: 'absolute',
    top: 0,
    right: 0,
    bottom: 0,
    left: 0,
    alignItems: 'center',
    justifyContent: 'center',
  },
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    paddingHorizontal: space.md,
  },
  gap: { width: touch.min, height: touch.min },
  clock: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: space.md,
    paddingVertical: 6,
    borderRadius: radius.pill,
    backgroundColor: colors.mediaPlate,
  },
  dot: { width: 8, height: 8, borderRadius: 4, backgroundColor: colors.danger },
  time: { color: colors.text, fontSize: typeScale.title, fontWeight: '600', fontVariant: ['tabular-nums'] },
  controls: { gap: space.lg, paddingHorizontal: space.xl },
  hint: {
    color: colors.text,
    fontSize: typeScale.body,
    textAlign: 'center',
    textShadowColor: 'rgba(0,0,0,0.8)',
    textShadowRadius: 4,
  },
  row: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
  ring: {
    width: SHUTTER,
    height: SHUTTER,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: SHUTTER / 2,
    borderWidth: RING,
    borderColor: colors.text,
  },
  ringRecording: { borderColor: colors.danger },
  notYet: { opacity: 0.4 },
  disc: { width: DISC, height: DISC, borderRadius: DISC / 2, backgroundColor: colors.text },
  square: { width: SQUARE, height: SQUARE, borderRadius: 6, backgroundColor: colors.danger },
});
