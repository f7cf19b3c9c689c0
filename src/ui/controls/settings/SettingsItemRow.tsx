import type { ReactNode } from 'react';
import { ActivityIndicator, Pressable, View } from 'react-native';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { HitArea } from '../HitArea';
import { rowStyles } from './rowParts';

interface ItemRowAction {
  label: string;
  onPress: () => void;
  tone?: 'danger';
  /** The action is running. */
  busy?: boolean;
  /** If absent, screen readers hear the label and the row's title, so that the row is known. */
  accessibilityLabel?: string;
  expanded?: boolean;
}

interface SettingsItemRowProps {
  lead?: ReactNode;
  title: string;
  badge?: ReactNode;
  sub?: string;
  action?: ItemRowAction;
  testID?: string;
}

export function SettingsItemRow({ lead, title, badge, sub, action, testID }: SettingsItemRowProps) {
  return (
    <View testID={testID} style={[rowStyles.row, styles.item]}>
      {lead}
      <View style={rowStyles.rowText}>
        <View style={styles.itemTitle}>
          <Text style={[rowStyles.label, styles.itemName]}>{title}</Text>
          {badge}
        </View>
        {sub ? <Text style={rowStyles.hint}>{sub}</Text> : null}
      </View>
      {action && (
        <Pressable
          role="button"
          aria-label={action.accessibilityLabel ?? `${action.label} ${title}`}
          aria-expanded={action.expanded}
          aria-busy={action.busy}
          onPress={action.busy ? undefined : action.onPress}
          style={({ pressed }) => pressed && styles.itemActionPressed}
        >
          <HitArea y={15} />
          {action.busy ? (
            <ActivityIndicator size="small" color={colors.textFaint} />
          ) : (
            <Text style={[styles.itemAction, action.tone === 'danger' && { color: colors.dangerText }]}>
              {action.label}
            </Text>
          )}
        </Pressable>
      )}
    </View>
  );
}

const styles = createStyles({
  item: { minHeight: 56 },
  // With large letters, the badge goes below the name, so that similar names can be told apart.
  itemTitle: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', columnGap: space.sm },
  // Breaks a long word, which would otherwise widen the row.
  itemName: { maxWidth: '100%' },
  itemAction: { color: colors.accentText, fontSize: typeScale.bodyLg, fontWeight: '600' },
  itemActionPressed: { opacity: 0.6 },
});
