import { createStyles } from '../createStyles';
import { BottomSheet } from '../overlays/BottomSheet';
import { SheetRow } from '../overlays/SheetRow';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';

interface TileActionsSheetProps {
  readonly name: string;
  readonly videoHidden: boolean;
  readonly onToggleHideVideo: () => void;
  readonly onClose: () => void;
}

export const TileActionsSheet = ({
  name,
  videoHidden,
  onToggleHideVideo,
  onClose,
}: TileActionsSheetProps) => (
  <BottomSheet accessibilityLabel={name} onClose={onClose}>
    <Text role="heading" numberOfLines={1} style={styles.name}>
      {name}
    </Text>
    <Text style={styles.note}>Only on this phone — nobody is told.</Text>
    <SheetRow
      icon={videoHidden ? 'eye' : 'eyeOff'}
      label={videoHidden ? 'Show video' : 'Hide video'}
      testID="tile-toggle-hide-video"
      onClose={onClose}
      onPress={onToggleHideVideo}
    />
  </BottomSheet>
);

const styles = createStyles({
  name: { color: colors.text, fontSize: typeScale.titleLg, fontWeight: '700', paddingHorizontal: space.md },
  note: {
    color: colors.textDim,
    fontSize: typeScale.body,
    paddingHorizontal: space.md,
    paddingTop: space.xs,
    paddingBottom: space.sm,
  },
});
