import { useWindowDimensions, View } from 'react-native';
import { AvatarImage } from '../../controls/Avatar';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { ModalWindow } from '../../overlays/ModalWindow';
import { useSafeInsets } from '../../safeArea';
import { iconSize, space } from '../../theme';

const LARGEST = 320;
/** Height kept free for the close button, and below too, which keeps the picture centred. */
const BAR = 52;

interface AvatarViewerProps {
  readonly url: string;
  /** The name of the person in the picture. */
  readonly name: string;
  readonly onClose: () => void;
  /** Called if the picture can't be loaded. */
  readonly onBroken: () => void;
}

/** A profile picture, enlarged over the whole app. */
export function AvatarViewer({ url, name, onClose, onBroken }: AvatarViewerProps) {
  const { top } = useSafeInsets();
  const { width, height } = useWindowDimensions();
  const size = Math.min(LARGEST, width - 2 * space.xl, height - 2 * (BAR + space.xl));
  const label = `${name}'s profile picture`;
  return (
    <ModalWindow label={label} onBack={onClose}>
      <View aria-hidden testID="avatar-viewer-backdrop" style={styles.backdrop} {...{ onClick: onClose }} />
      <View style={[styles.bar, { paddingTop: top }]}>
        <IconButton
          name="close"
          variant="plain"
          glyphSize={iconSize.lg}
          accessibilityLabel="Close profile picture"
          testID="avatar-viewer-close"
          onPress={onClose}
        />
      </View>
      <View style={styles.centre}>
        <View role="img" aria-label={label} style={{ width: size, height: size }}>
          <AvatarImage url={url} size={size} borderRadius={size / 2} onError={onBroken} />
        </View>
      </View>
    </ModalWindow>
  );
}

const styles = createStyles({
  backdrop: {
    position: 'absolute',
    top: 0,
    right: 0,
    bottom: 0,
    left: 0,
    backgroundColor: 'rgba(0,0,0,0.88)',
  },
  bar: {
    minHeight: BAR,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'flex-end',
    paddingHorizontal: space.sm,
    pointerEvents: 'box-none',
  },
  centre: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    paddingBottom: BAR,
    pointerEvents: 'none',
  },
});
