import { type ReactNode, useId } from 'react';
import { ActivityIndicator, Pressable, StyleSheet, Switch, View } from 'react-native';
import { describedBy, pressOnSpace } from '../browserProps';
import { Icon, type IconName } from '../Icon';
import { Text } from '../Text';
import { type ChipTone, chipTones, colors, iconSize, radius, space, touch, typeScale } from '../theme';
import { HitArea } from './HitArea';

export function SettingsSection({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <View style={styles.section}>
      {title !== undefined && (
        <Text role="heading" style={styles.sectionTitle}>
          {title}
        </Text>
      )}
      <View style={styles.card}>{children}</View>
    </View>
  );
}

interface RowTextProps {
  label: string;
  hint?: string;
  hintLines?: number;
  hintId?: string;
  color?: string;
}

function RowText({ label, hint, hintLines, hintId, color = colors.text }: RowTextProps) {
  return (
    <View style={styles.rowText}>
      <Text style={[styles.label, { color }]}>{label}</Text>
      {hint ? (
        <Text nativeID={hintId} numberOfLines={hintLines} style={[styles.hint, styles.rowHint]}>
          {hint}
        </Text>
      ) : null}
    </View>
  );
}

interface SettingsToggleProps {
  label: string;
  hint?: string;
  value: boolean;
  onChange: (value: boolean) => void;
  disabled?: boolean;
  /** Belongs to the row above it. */
  nested?: boolean;
  accessibilityLabel?: string;
  testID?: string;
}

export function SettingsToggle({
  label,
  hint,
  value,
  onChange,
  disabled = false,
  nested = false,
  accessibilityLabel = label,
  testID,
}: SettingsToggleProps) {
  const hintId = useId();
  const flip = () => onChange(!value);
  const thumb = disabled ? colors.textFaint : colors.onAccent;
  return (
    <Pressable
      role="switch"
      aria-checked={value}
      aria-disabled={disabled}
      aria-label={accessibilityLabel}
      {...describedBy(hint && hintId)}
      {...pressOnSpace(disabled ? undefined : flip)}
      testID={testID}
      disabled={disabled}
      onPress={flip}
      style={({ pressed }) => [
        styles.row,
        nested && styles.nested,
        pressed && !disabled && styles.rowPressed,
      ]}
    >
      <RowText label={label} hint={hint} hintId={hintId} color={disabled ? colors.textFaint : colors.text} />
      {/* Shows the value only, and is switched off so that the keyboard passes it by. */}
      <View aria-hidden style={styles.untouchable}>
        <Switch
          disabled
          value={value}
          trackColor={
            disabled
              ? { false: colors.bg, true: colors.bgInput }
              : { false: colors.controlOff, true: colors.accent }
          }
          thumbColor={thumb}
          {...{ activeThumbColor: thumb }}
        />
      </View>
    </Pressable>
  );
}

interface SettingsValueProps {
  label: string;
  hint?: string;
  value: string;
  /** Shows the value as a chip. */
  valueTone?: ChipTone;
  onLongPress?: () => void;
  testID?: string;
}

export function SettingsValue({ label, hint, value, valueTone, onLongPress, testID }: SettingsValueProps) {
  const content = (
    <>
      <RowText label={label} hint={hint} />
      {value !== '' && (
        <View style={styles.valueRoom}>
          {valueTone ? (
            <SettingsChip tone={valueTone}>{value}</SettingsChip>
          ) : (
            <Text numberOfLines={1} style={styles.value}>
              {value}
            </Text>
          )}
        </View>
      )}
    </>
  );
  return onLongPress ? (
    <Pressable testID={testID} onLongPress={onLongPress} delayLongPress={800} style={styles.row}>
      {content}
    </Pressable>
  ) : (
    <View testID={testID} style={styles.row}>
      {content}
    </View>
  );
}

interface SettingsActionProps {
  label: string;
  hint?: string;
  hintLines?: number;
  tone?: 'danger' | 'plain' | 'accent';
  busy?: boolean;
  /** Marks a row that leads to another page. */
  chevron?: boolean;
  trailing?: ReactNode;
  expanded?: boolean;
  disabled?: boolean;
  accessibilityLabel?: string;
  testID?: string;
  onPress: () => void;
}

function actionColor({ disabled, tone, chevron }: SettingsActionProps): string {
  if (disabled) return colors.textFaint;
  if (tone === 'danger') return colors.dangerText;
  if (tone === 'plain' || (chevron && tone !== 'accent')) return colors.text;
  return colors.accentText;
}

export function SettingsAction(props: SettingsActionProps) {
  const { label, hint, hintLines, busy = false, chevron, trailing, expanded, disabled = false } = props;
  const hintId = useId();
  return (
    <Pressable
      role="button"
      aria-label={props.accessibilityLabel ?? label}
      aria-disabled={disabled}
      aria-busy={busy}
      aria-expanded={expanded}
      {...describedBy(hint && hintId)}
      testID={props.testID}
      disabled={disabled}
      // A busy row keeps the focus and is not announced as disabled; it only ignores presses.
      onPress={busy ? undefined : props.onPress}
      style={({ pressed }) => [styles.row, pressed && !disabled && !busy && styles.rowPressed]}
    >
      <RowText label={label} hint={hint} hintLines={hintLines} hintId={hintId} color={actionColor(props)} />
      {busy ? (
        <ActivityIndicator size="small" color={colors.textFaint} />
      ) : (
        (trailing ??
        (chevron ? <Icon name="chevronRight" size={iconSize.sm} color={colors.textFaint} /> : null))
      )}
    </Pressable>
  );
}

interface SettingsNoteProps {
  tone?: 'error';
  children: ReactNode;
  testID?: string;
}

export function SettingsNote({ tone, children, testID }: SettingsNoteProps) {
  return (
    <View testID={testID} style={styles.row}>
      <Text style={[styles.hint, styles.note, tone === 'error' && { color: colors.dangerText }]}>
        {children}
      </Text>
    </View>
  );
}

interface SettingsChipProps {
  tone?: ChipTone;
  children: ReactNode;
  testID?: string;
}

export function SettingsChip({ tone = 'neutral', children, testID }: SettingsChipProps) {
  const { fg, bg } = chipTones[tone];
  return (
    <View testID={testID} style={[styles.chip, { backgroundColor: bg }]}>
      <Text numberOfLines={1} style={[styles.chipText, { color: fg }]}>
        {children}
      </Text>
    </View>
  );
}

interface SegmentOption<V extends string = string> {
  readonly value: V;
  readonly label: string;
}

interface SettingsSegmentedProps<V extends string> {
  label: string;
  hint?: string;
  options: readonly SegmentOption<V>[];
  value: V;
  onChange: (value: V) => void;
  testID?: string;
}

export function SettingsSegmented<V extends string>({
  label,
  hint,
  options,
  value,
  onChange,
  testID,
}: SettingsSegmentedProps<V>) {
  return (
    <View testID={testID} style={styles.segmented}>
      <Text style={styles.segmentedLabel}>{label}</Text>
      <View role="radiogroup" aria-label={label} style={styles.segments}>
        {options.map((option) => {
          const selected = option.value === value;
          const choose = () => onChange(option.value);
          return (
            <Pressable
              key={option.value}
              role="radio"
              aria-checked={selected}
              {...pressOnSpace(choose)}
              onPress={choose}
              style={({ pressed }) => [
                styles.segment,
                selected ? styles.segmentOn : pressed && styles.rowPressed,
              ]}
            >
              <HitArea y={4} />
              <Text numberOfLines={1} style={[styles.segmentText, selected && styles.segmentTextOn]}>
                {option.label}
              </Text>
            </Pressable>
          );
        })}
      </View>
      {hint ? <Text style={styles.hint}>{hint}</Text> : null}
    </View>
  );
}

interface ItemRowAction {
  label: string;
  onPress: () => void;
  tone?: 'danger';
  /** Without one the row's title follows the label, so that it is heard which row is meant. */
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
    <View testID={testID} style={[styles.row, styles.item]}>
      {lead}
      <View style={styles.rowText}>
        <View style={styles.itemTitle}>
          <Text numberOfLines={1} style={[styles.label, styles.itemName]}>
            {title}
          </Text>
          {badge}
        </View>
        {sub ? <Text style={styles.hint}>{sub}</Text> : null}
      </View>
      {action && (
        <Pressable
          role="button"
          aria-label={action.accessibilityLabel ?? `${action.label} ${title}`}
          aria-expanded={action.expanded}
          onPress={action.onPress}
          style={({ pressed }) => pressed && styles.itemActionPressed}
        >
          <HitArea y={15} />
          <Text style={[styles.itemAction, action.tone === 'danger' && { color: colors.dangerText }]}>
            {action.label}
          </Text>
        </Pressable>
      )}
    </View>
  );
}

interface SettingsDeviceRowProps {
  platform: string;
  label: string;
  sub?: string;
  online: boolean;
  current: boolean;
  actionLabel?: string;
  onRevoke: () => void;
  testID?: string;
}

const THIS_DEVICE = 'This device';

function deviceIcon(platform: string): IconName {
  if (platform === 'android') return 'smartphone';
  return platform === 'desktop' ? 'monitor' : 'helpCircle';
}

export function SettingsDeviceRow({
  platform,
  label,
  sub,
  online,
  current,
  actionLabel = 'Sign out',
  onRevoke,
  testID,
}: SettingsDeviceRowProps) {
  return (
    <SettingsItemRow
      lead={
        <Icon
          name={deviceIcon(platform)}
          size={iconSize.sm}
          color={online ? colors.success : colors.textFaint}
        />
      }
      title={label}
      badge={current && <SettingsChip tone="accent">{THIS_DEVICE}</SettingsChip>}
      sub={sub}
      action={current ? undefined : { label: actionLabel, tone: 'danger', onPress: onRevoke }}
      testID={testID}
    />
  );
}

/** The look of the sign-out button at the foot of a settings page. */
export const settingsButtonStyles = StyleSheet.create({
  signOut: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.sm,
    paddingVertical: 13,
    minHeight: touch.min,
    borderRadius: radius.md,
    backgroundColor: colors.bgElevated,
  },
  signOutText: { color: colors.dangerText, fontSize: typeScale.title, fontWeight: '600' },
});

const styles = StyleSheet.create({
  section: { marginBottom: space.lg },
  sectionTitle: {
    color: colors.textFaint,
    fontSize: typeScale.meta,
    fontWeight: '700',
    paddingHorizontal: space.xs,
    paddingBottom: 6,
  },
  card: { backgroundColor: colors.bgElevated, borderRadius: 12, overflow: 'hidden' },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    gap: space.lg,
    paddingHorizontal: space.lg,
    paddingVertical: 11,
    minHeight: touch.min,
  },
  rowPressed: { backgroundColor: colors.bgInput },
  nested: { paddingLeft: 2 * space.lg, paddingVertical: space.sm },
  rowText: { flexGrow: 1, flexShrink: 1, minWidth: 0, gap: 2 },
  label: { color: colors.text, fontSize: typeScale.title },
  hint: { color: colors.textFaint, fontSize: typeScale.meta, lineHeight: 16 },
  // As wide as the row allows, without asking for more room than the label does.
  rowHint: { width: 0, minWidth: '100%' },
  note: { flex: 1 },
  // Gives way long before the badge beside it does.
  itemName: { flexShrink: 100 },
  untouchable: { pointerEvents: 'none' },
  // What the label leaves, and enough for a short word in any case.
  valueRoom: { flexGrow: 1000, flexShrink: 1, flexBasis: 0, minWidth: 64, alignItems: 'flex-end' },
  value: { color: colors.textFaint, fontSize: typeScale.body },
  chip: {
    maxWidth: '100%',
    flexShrink: 1,
    overflow: 'hidden',
    borderRadius: radius.pill,
    paddingHorizontal: space.sm,
    paddingVertical: 2,
  },
  chipText: { fontSize: typeScale.meta, fontWeight: '600' },
  segmented: { gap: space.xs, paddingHorizontal: space.lg, paddingVertical: space.sm },
  segmentedLabel: { color: colors.text, fontSize: typeScale.body, fontWeight: '600' },
  segments: { flexDirection: 'row', flexWrap: 'wrap', gap: space.xs },
  segment: {
    minHeight: touch.min - 8,
    paddingHorizontal: space.md,
    borderRadius: radius.pill,
    borderWidth: 1,
    borderColor: colors.controlOff,
    alignItems: 'center',
    justifyContent: 'center',
  },
  segmentOn: { backgroundColor: colors.accent, borderColor: colors.accent },
  segmentText: { color: colors.text, fontSize: typeScale.body },
  segmentTextOn: { color: colors.onAccent, fontWeight: '600' },
  item: { minHeight: 56 },
  itemTitle: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  itemAction: { color: colors.accentText, fontSize: typeScale.bodyLg, fontWeight: '600' },
  itemActionPressed: { opacity: 0.6 },
});
