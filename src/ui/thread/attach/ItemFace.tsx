import { useState } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { useHeldPicture } from '../../../state/hooks/useHeldPicture';
import { useObjectUrl } from '../../../state/hooks/useObjectUrl';
import { createStyles } from '../../createStyles';
import type { IconName } from '../../Icon';
import { colors, radius, space } from '../../theme';
import { FileHead } from '../media/filePieces';
import { Picture } from '../media/Picture';

interface ThumbnailProps {
  readonly file: Blob;
  readonly name: string;
  readonly style: StyleProp<ViewStyle>;
}

/** The preview of a picture that is ready to be sent. It goes on being shown as part of its message. */
export const Thumbnail = (props: ThumbnailProps) => (
  <Preview {...props} url={useHeldPicture(props.file, props.file)} />
);

/** The preview of a picture as it was picked, which may be much larger than what is sent of it. */
export const PickedThumbnail = (props: ThumbnailProps) => (
  <Preview {...props} url={useObjectUrl(props.file)} />
);

function Preview({ url, name, style }: Omit<ThumbnailProps, 'file'> & { readonly url: string | null }) {
  const [isBroken, setBroken] = useState(false);
  return (
    <View role="img" aria-label={name} style={[styles.thumbnail, style]}>
      {url && !isBroken && <Picture url={url} fit="cover" isTransparent onError={() => setBroken(true)} />}
    </View>
  );
}

interface ItemChipProps {
  readonly icon: IconName;
  readonly name: string;
  readonly line: string;
  /** The item can't be sent. */
  readonly isRefused?: boolean;
  readonly style?: StyleProp<ViewStyle>;
}

/** A file or a video, by its name. */
export const ItemChip = ({ icon, name, line, isRefused = false, style }: ItemChipProps) => (
  <View style={[styles.chip, style]}>
    <FileHead
      isSmall
      icon={isRefused ? 'ban' : icon}
      iconColor={isRefused ? colors.danger : undefined}
      name={name}
      status={line}
      statusStyle={isRefused ? styles.refused : styles.line}
    />
  </View>
);

const styles = createStyles({
  thumbnail: { overflow: 'hidden', borderRadius: radius.sm, backgroundColor: colors.bgInput },
  chip: {
    width: 168,
    minHeight: 64,
    justifyContent: 'center',
    padding: space.sm,
    borderRadius: radius.sm,
    backgroundColor: colors.bgInput,
  },
  line: { color: colors.textDim },
  refused: { color: colors.dangerText },
});
