import { ActivityIndicator, View } from 'react-native';
import { links } from '../../../platform/links';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { useSafeInsets } from '../../safeArea';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { RoundButton } from './cameraButtons';
import type { CameraBlockKind } from './shutterRules';

const BLOCK_COPY: Readonly<
  Record<Exclude<CameraBlockKind, 'loading' | 'ready'>, { readonly title: string; readonly body: string }>
> = {
  ask: {
    title: 'Take photos and videos in Rozerivu',
    body: 'Rozerivu uses the camera only while this screen is open, to take the photo or video you send. Nothing is recorded until you press the shutter.',
  },
  settings: {
    title: 'Camera is off for Rozerivu',
    body: 'Turn on Camera for Rozerivu in your browser’s settings to take photos here. You can still send photos from your gallery.',
  },
  call: {
    title: 'Your camera is in use by the call',
    body: 'Turn your camera off in the call to take a photo here, or send one from your gallery.',
  },
  error: {
    title: 'The camera didn’t open',
    body: 'Another app may be using it. Close that app and try again, or send a photo from your gallery.',
  },
};

interface BlockedCameraProps {
  readonly block: CameraBlockKind;
  readonly onAllow: () => void;
  readonly onRetry: () => void;
  readonly onClose: () => void;
  readonly onGallery: () => void;
}

/** Replaces the camera's picture, and says why there is none. */
export function BlockedCamera({ block, onAllow, onRetry, onClose, onGallery }: BlockedCameraProps) {
  const { top } = useSafeInsets();
  return (
    <View style={styles.screen}>
      <View style={[styles.close, { top: top + space.sm }]}>
        <RoundButton name="close" label="Close camera" onPress={onClose} />
      </View>
      {block === 'loading' || block === 'ready' ? (
        <ActivityIndicator aria-label="Opening the camera" size="large" color={colors.accent} />
      ) : (
        <View testID={`camera-blocked-${block}`} style={styles.text}>
          <Icon name="camera" size={48} color={colors.textFaint} />
          <Text role="heading" style={styles.title}>
            {BLOCK_COPY[block].title}
          </Text>
          <Text style={styles.body}>{BLOCK_COPY[block].body}</Text>
          {block === 'ask' && <ActionButton label="Allow camera" testID="camera-allow" onPress={onAllow} />}
          {block === 'settings' && links.canOpenAppSettings && (
            <ActionButton
              label="Turn it on in Settings"
              testID="camera-settings"
              onPress={() => void links.openAppSettings()}
            />
          )}
          {block === 'error' && <ActionButton label="Try again" testID="camera-retry" onPress={onRetry} />}
          <ActionButton
            tone="plain"
            label="Choose from gallery"
            testID="camera-gallery"
            onPress={onGallery}
          />
        </View>
      )}
    </View>
  );
}

const styles = createStyles({
  screen: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: space.xl },
  close: { position: 'absolute', left: space.md },
  text: { alignItems: 'center', gap: space.lg, maxWidth: 360 },
  title: { color: colors.text, fontSize: 18, fontWeight: '700', textAlign: 'center' },
  body: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 20, textAlign: 'center' },
});
