import { useRef } from 'react';
import { ActivityIndicator, Pressable, View } from 'react-native';
import { useStore } from '../../state/hooks/useStore';
import { callCamera } from '../../state/stores/callCamera';
import { callInFront } from '../../state/stores/callInFront';
import { ActionButton } from '../controls/ActionButton';
import { createStyles } from '../createStyles';
import { useBackLayer } from '../overlays/backLayers';
import { useSafeInsets } from '../safeArea';
import { Text } from '../Text';
import { colors, radius, space, touch, typeScale } from '../theme';
import { QrCamera } from './qrCamera';
import { type CameraAccess, useCameraAccess } from './useCameraAccess';

export type QrScannerCopy = {
  readonly title: string;
  readonly hint: string;
  /** Tells people why the camera is needed. */
  readonly why: string;
  /** Label of the link that leaves the permission screen. */
  readonly back: string;
};

const SIGN_IN_COPY: QrScannerCopy = {
  title: 'Scan the code on your desktop',
  hint: 'Desktop app → Settings → Devices',
  why: 'Rozerivu uses the camera only to scan the sign-in code shown on your desktop.',
  back: 'Back to sign in',
};

type QrScannerProps = {
  /** Called once in the scanner's lifetime. */
  readonly onScanned: (text: string) => void;
  readonly onCancel: () => void;
  /** While true, scanned codes are ignored. */
  readonly busy: boolean;
  readonly copy?: QrScannerCopy;
};

interface NoPicture {
  readonly title: string;
  /** If absent, `why` of the copy is shown. */
  readonly text?: string;
  /** Label of the button that tries again; absent if that can't help. */
  readonly button?: string;
}

const NO_PICTURE: Readonly<Record<Exclude<CameraAccess, 'unknown' | 'granted'> | 'in-call', NoPicture>> = {
  askable: { title: 'Camera access needed', button: 'Allow camera' },
  blocked: {
    title: 'Camera access needed',
    text: "Camera access is off. Allow the camera for Rozerivu in your browser's settings, then try again.",
    button: 'Try again',
  },
  missing: {
    title: 'No camera found',
    text: 'This device has no camera that Rozerivu can use. Connect one, then try again.',
    button: 'Try again',
  },
  busy: {
    title: 'The camera is in use',
    text: 'Another app may be using it. Close that app, then try again.',
    button: 'Try again',
  },
  'in-call': {
    title: 'Your camera is in use by the call',
    text: 'Turn your camera off in the call to scan a code.',
  },
};

/** Fills its parent with the back camera's picture and reports the first QR code. */
export function QrScanner({ onScanned, onCancel, busy, copy = SIGN_IN_COPY }: QrScannerProps) {
  const { access, request, fail } = useCameraAccess();
  const { bottom } = useSafeInsets();
  const delivered = useRef(false);
  const isBeneathCall = useStore(callInFront);
  const { cameraOn } = useStore(callCamera);
  useBackLayer(true, 'scanner', onCancel);

  if (access === 'unknown') {
    return (
      <View style={[styles.screen, styles.centred]}>
        <ActivityIndicator color={colors.accent} />
      </View>
    );
  }

  // Many phones can't open a second camera, or would take the first from the call.
  const missing = cameraOn ? 'in-call' : access;
  if (missing !== 'granted') {
    const { title, text = copy.why, button } = NO_PICTURE[missing];
    return (
      <View style={[styles.screen, styles.centred, styles.explained]}>
        <Text role="heading" style={styles.needed}>
          {title}
        </Text>
        <Text style={styles.why}>{text}</Text>
        {button && <ActionButton label={button} onPress={request} />}
        <Pressable role="button" onPress={onCancel} style={styles.link}>
          <Text style={styles.linkText}>{copy.back}</Text>
        </Pressable>
      </View>
    );
  }

  const onCode = (text: string) => {
    if (busy || delivered.current) return;
    delivered.current = true;
    onScanned(text);
  };
  return (
    <View style={[styles.screen, styles.centred, styles.camera]}>
      {!isBeneathCall && <QrCamera onCode={onCode} onFail={fail} />}
      <Text role="heading" style={styles.title}>
        {copy.title}
      </Text>
      <Text style={styles.hint}>{copy.hint}</Text>
      <View style={[styles.frame, styles.centred]}>
        {busy && <ActivityIndicator size="large" color="#ffffff" />}
      </View>
      <Pressable
        role="button"
        onPress={onCancel}
        style={[styles.cancel, { bottom: Math.max(48, bottom + 24) }]}
      >
        <Text style={styles.cancelText}>Cancel</Text>
      </Pressable>
    </View>
  );
}

const styles = createStyles({
  screen: { position: 'absolute', top: 0, right: 0, bottom: 0, left: 0, backgroundColor: colors.bg },
  centred: { alignItems: 'center', justifyContent: 'center' },
  explained: { padding: space.xl, gap: space.lg },
  needed: { color: colors.text, fontSize: 18, fontWeight: '700', textAlign: 'center' },
  why: {
    color: colors.textDim,
    fontSize: typeScale.bodyLg,
    lineHeight: 20,
    textAlign: 'center',
    maxWidth: 360,
  },
  link: { minHeight: touch.min, justifyContent: 'center', paddingHorizontal: space.lg },
  linkText: { color: colors.link, fontSize: typeScale.bodyLg },
  camera: { backgroundColor: '#000000' },
  title: { color: '#ffffff', fontSize: 18, fontWeight: '700', textAlign: 'center' },
  hint: { color: 'rgba(255,255,255,0.75)', marginTop: space.xs, marginBottom: space.xl, textAlign: 'center' },
  frame: { width: 240, height: 240, borderWidth: 3, borderColor: '#ffffff', borderRadius: 20 },
  cancel: {
    position: 'absolute',
    minHeight: touch.min,
    justifyContent: 'center',
    paddingHorizontal: space.xl,
    borderRadius: radius.pill,
    backgroundColor: colors.mediaPlate,
  },
  cancelText: { color: '#ffffff', fontSize: typeScale.titleLg, fontWeight: '600' },
});
