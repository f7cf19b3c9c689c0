import { Pressable, type StyleProp, View, type ViewStyle } from 'react-native';
import type { PictureSubject } from '../../../media/viewer/shownPicture';
import { useStore } from '../../../state/hooks/useStore';
import { createStyles } from '../../createStyles';
import { colors, radius } from '../../theme';
import { ROW_LONG_PRESS_MS } from '../row/messageRowRules';
import { useConversation } from '../threadContext';
import { Picture } from './Picture';
import { PictureFace } from './PictureFace';
import { placeholderFor } from './placeholder';
import { usePictureAddress, useShownPicture } from './useMedia';

interface MediaTileProps extends PictureSubject {
  /** Label for screen readers. */
  readonly name?: string;
  /** The picture may be loaded without a tap. */
  readonly loadsByItself?: boolean;
  readonly onOpen: () => void;
  readonly onLongPress?: () => void;
  readonly style: StyleProp<ViewStyle>;
}

/** One picture of an album. Needs the media id as its `key`. */
export function MediaTile(props: MediaTileProps) {
  const { attachment, name = 'Image', loadsByItself = false, onOpen, onLongPress, style } = props;
  const picture = useShownPicture(props, { loadsByItself, persists: true });
  const view = useStore(picture);
  const url = usePictureAddress(props, view.file);
  const canRequest = useConversation(({ media }) => media?.offers().canRequest ?? false);
  const { uri, color, isTransparent } = placeholderFor(attachment.blurhash);
  return (
    <View
      testID={`media-tile-${attachment.mediaId}`}
      style={[styles.tile, { backgroundColor: color }, style]}
    >
      {uri && <Picture url={uri} fit="cover" />}
      {url ? (
        <Pressable
          role="button"
          aria-label={`${name}, open full screen`}
          onPress={onOpen}
          onLongPress={onLongPress}
          delayLongPress={ROW_LONG_PRESS_MS}
          style={({ pressed }) => [styles.fill, pressed && styles.pressed]}
        >
          <Picture url={url} fit="cover" isTransparent={isTransparent} />
        </Pressable>
      ) : (
        <PictureFace
          picture={picture}
          view={view}
          name={name}
          canRequest={canRequest && props.messageId !== undefined}
          onLongPress={onLongPress}
        />
      )}
    </View>
  );
}

const styles = createStyles({
  tile: { overflow: 'hidden', borderRadius: radius.sm, backgroundColor: colors.bgElevated },
  fill: {
    position: 'absolute',
    top: 0,
    right: 0,
    bottom: 0,
    left: 0,
    // Drawn inside, because the tile would cut off an outline around it.
    outlineOffset: -3,
  },
  pressed: { opacity: 0.85 },
});
