import { createStyles } from '../../createStyles';
import type { IconName } from '../../Icon';
import { BottomSheet } from '../../overlays/BottomSheet';
import { SheetRow } from '../../overlays/SheetRow';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';

export interface ThreadMenuRow {
  readonly key: string;
  readonly label: string;
  readonly icon: IconName;
  readonly onPress: () => void;
  readonly testID?: string;
}

interface ThreadMenuSheetProps {
  readonly title: string;
  readonly rows: readonly ThreadMenuRow[];
  readonly onClose: () => void;
}

export function ThreadMenuSheet({ title, rows, onClose }: ThreadMenuSheetProps) {
  return (
    <BottomSheet accessibilityLabel={title} onClose={onClose} scrollable>
      <Text role="heading" numberOfLines={1} style={styles.title}>
        {title}
      </Text>
      {rows.map(({ key, label, icon, onPress, testID }) => (
        <SheetRow
          key={key}
          icon={icon}
          label={label}
          minHeight={52}
          testID={testID}
          onClose={onClose}
          onPress={onPress}
        />
      ))}
    </BottomSheet>
  );
}

const styles = createStyles({
  title: {
    paddingHorizontal: space.md,
    paddingBottom: space.sm,
    color: colors.text,
    fontSize: typeScale.titleLg,
    fontWeight: '700',
  },
});
