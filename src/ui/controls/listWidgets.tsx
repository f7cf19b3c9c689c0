// Small parts of list rows and headers.
import { Pressable, View } from 'react-native';
import { unreadBadgeText, unreadSpoken } from '../../vocabulary/chat/unread';
import { pressOnSpace } from '../browserProps';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { badge as badgeSize, badgeTone, chipTones, colors, radius, space, touch, typeScale } from '../theme';
import { BadgeText } from './BadgeText';
import { HitArea } from './HitArea';

/** A count as shown in a badge, with an upper limit. */
export const cappedCount = (count: number): string => unreadBadgeText({ count, mentions: 0 });

interface CountBadgeProps {
  readonly text: string;
  /** Uses the colour for mentions of the person. */
  readonly mentions?: boolean;
}

export const CountBadge = ({ text, mentions = false }: CountBadgeProps) => (
  <View style={[styles.badge, { backgroundColor: mentions ? badgeTone.mention : badgeTone.plain }]}>
    <BadgeText>{text}</BadgeText>
  </View>
);

interface JoinChipProps {
  readonly onPress: () => void;
  /** Set while another call is running. */
  readonly disabled?: boolean;
  /** Has to name the call. */
  readonly accessibilityLabel: string;
}

/** The button that joins the running call of a row's conversation. */
export function JoinChip({ onPress, disabled = false, accessibilityLabel }: JoinChipProps) {
  return (
    <Pressable
      role="button"
      aria-label={accessibilityLabel}
      aria-disabled={disabled}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.join, disabled ? styles.joinOff : pressed && styles.joinHeld]}
    >
      <HitArea x={6} y={2} />
      <View style={styles.joinPill}>
        <Text style={styles.joinText}>Join</Text>
      </View>
    </Pressable>
  );
}

export interface Segment<Key extends string> {
  readonly key: Key;
  readonly label: string;
  /** Number of entries in the tab. */
  readonly count?: number;
  /** How many entries wait for the person. */
  readonly badge?: number;
}

interface SegmentsProps<Key extends string> {
  /** Name of the tab strip for screen readers. */
  readonly label: string;
  readonly segments: readonly Segment<Key>[];
  readonly active: Key;
  /** Also called for the tab that is already active. */
  readonly onSelect: (key: Key) => void;
}

export function Segments<Key extends string>({ label, segments, active, onSelect }: SegmentsProps<Key>) {
  return (
    <View role="tablist" aria-label={label} style={styles.segments}>
      {segments.map(({ key, label: name, count, badge = 0 }) => {
        const selected = key === active;
        const select = () => onSelect(key);
        return (
          <Pressable
            key={key}
            role="tab"
            aria-selected={selected}
            aria-label={[name, count, badge || undefined].filter((part) => part !== undefined).join(', ')}
            {...pressOnSpace(select)}
            onPress={select}
            style={({ pressed }) => [
              styles.segment,
              selected ? styles.segmentActive : pressed && styles.segmentHeld,
            ]}
          >
            <HitArea y={SEGMENT_SLOP} />
            <Text numberOfLines={1} style={[styles.segmentText, selected && styles.segmentTextActive]}>
              {count ? `${name} · ${count}` : name}
            </Text>
            {badge > 0 && <CountBadge text={cappedCount(badge)} />}
          </Pressable>
        );
      })}
    </View>
  );
}

interface UnreadPillProps {
  readonly count: number;
  readonly mentions: number;
}

export function UnreadPill({ count, mentions }: UnreadPillProps) {
  if (count <= 0) return null;
  const totals = { count, mentions };
  return (
    <View role="img" aria-label={unreadSpoken(totals)}>
      <CountBadge text={unreadBadgeText(totals)} mentions={mentions > 0} />
    </View>
  );
}

const SEGMENT_SLOP = 7;

const styles = createStyles({
  join: { minHeight: 44, flexShrink: 0, justifyContent: 'center' },
  joinOff: { opacity: 0.35 },
  joinHeld: { opacity: 0.65 },
  joinPill: {
    minHeight: 28,
    justifyContent: 'center',
    paddingHorizontal: space.md,
    borderRadius: radius.pill,
    backgroundColor: chipTones.ok.bg,
  },
  joinText: { color: chipTones.ok.fg, fontSize: typeScale.body, fontWeight: '700' },
  segments: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    gap: space.xs,
    padding: 3,
    borderRadius: radius.md,
    backgroundColor: colors.bgSunken,
  },
  segment: {
    flexGrow: 1,
    flexShrink: 1,
    minWidth: 0,
    minHeight: touch.min - 2 * SEGMENT_SLOP,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 6,
    paddingHorizontal: space.sm,
    borderRadius: radius.md - 3,
  },
  segmentActive: { backgroundColor: colors.bgElevated },
  segmentHeld: { opacity: 0.6 },
  segmentText: { flexShrink: 1, color: colors.textFaint, fontSize: typeScale.body, fontWeight: '600' },
  segmentTextActive: { color: colors.text },
  badge: {
    minWidth: badgeSize.fill,
    height: badgeSize.fill,
    flexShrink: 0,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: badgeSize.padH,
    borderRadius: radius.pill,
  },
});
