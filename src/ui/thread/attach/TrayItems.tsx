import type { ReactNode } from 'react';
import { ActivityIndicator, Pressable, ScrollView, View } from 'react-native';
import type { PickPlaceholder } from '../../../media/send/picks';
import type { PreparedMedia } from '../../../media/types';
import { formatBytes } from '../../../vocabulary/bytes';
import { HitArea } from '../../controls/HitArea';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { colors, space } from '../../theme';
import { ItemChip, PickedThumbnail, Thumbnail } from './ItemFace';
import { placeholderLine } from './trayTexts';

interface TrayItemsProps {
  readonly items: readonly PreparedMedia[];
  readonly placeholders: readonly PickPlaceholder[];
  readonly busy: boolean;
  readonly onRemove: (index: number) => void;
}

/** The attachments of the next message, followed by those still in preparation. */
export const TrayItems = ({ items, placeholders, busy, onRemove }: TrayItemsProps) => (
  <ScrollView
    horizontal
    showsHorizontalScrollIndicator={false}
    keyboardShouldPersistTaps="handled"
    contentContainerStyle={styles.strip}
  >
    {items.map((item, index) => (
      <Badged
        key={item.id}
        badge={
          busy ? (
            <Spinner label={`Uploading ${item.name}`} />
          ) : (
            <RemoveButton name={item.name} index={index} onPress={() => onRemove(index)} />
          )
        }
      >
        {item.kind ? (
          <ItemChip icon={item.video ? 'video' : 'file'} name={item.name} line={formatBytes(item.bytes)} />
        ) : (
          <Thumbnail file={item.file} name={item.name} style={styles.item} />
        )}
      </Badged>
    ))}
    {placeholders.map((pick) => (
      <Badged
        key={pick.id}
        testID="tray-preparing-chip"
        badge={
          !pick.tooBig && (
            <Spinner label={pick.shrinking ? `Making ${pick.name} smaller` : `Preparing ${pick.name}`} />
          )
        }
      >
        {pick.kind === 'image' && pick.file ? (
          <PickedThumbnail file={pick.file} name={pick.name} style={styles.item} />
        ) : (
          <ItemChip
            icon={pick.kind === 'video' ? 'video' : 'file'}
            name={pick.name}
            line={placeholderLine(pick)}
            isRefused={pick.tooBig}
          />
        )}
      </Badged>
    ))}
  </ScrollView>
);

interface BadgedProps {
  readonly badge: ReactNode;
  readonly testID?: string;
  readonly children: ReactNode;
}

const Badged = ({ badge, testID, children }: BadgedProps) => (
  <View testID={testID}>
    {children}
    {badge && <View style={styles.badge}>{badge}</View>}
  </View>
);

const Spinner = ({ label }: { readonly label: string }) => (
  <View role="progressbar" aria-label={label} style={styles.disc}>
    <ActivityIndicator size={12} color={colors.text} />
  </View>
);

interface RemoveButtonProps {
  readonly name: string;
  readonly index: number;
  readonly onPress: () => void;
}

const RemoveButton = ({ name, index, onPress }: RemoveButtonProps) => (
  <Pressable
    role="button"
    aria-label={`Remove ${name}`}
    testID={`tray-remove-${index}`}
    onPress={onPress}
    style={({ pressed }) => [styles.disc, pressed && styles.pressed]}
  >
    <HitArea x={8} y={8} />
    <Icon name="close" size={12} color={colors.text} />
  </Pressable>
);

const BADGE = 22;
/** How far a badge reaches over its item's corner. */
const OVERLAP = 6;

const styles = createStyles({
  item: { width: 64, height: 64 },
  strip: {
    alignItems: 'flex-start',
    gap: space.md,
    paddingHorizontal: space.md,
    paddingTop: OVERLAP + 2,
    paddingBottom: space.xs,
  },
  badge: { position: 'absolute', top: -OVERLAP, right: -OVERLAP },
  disc: {
    width: BADGE,
    height: BADGE,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: BADGE / 2,
    borderWidth: 1,
    borderColor: colors.bg,
    backgroundColor: colors.bgElevated,
  },
  pressed: { opacity: 0.6 },
});
