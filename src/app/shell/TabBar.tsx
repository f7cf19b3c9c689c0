import { Pressable, StyleSheet, View } from 'react-native';
import type { ShellTab } from '../../phone/navigation/navigationState';
import { pressOnSpace } from '../../ui/browserProps';
import { BadgeText } from '../../ui/controls/BadgeText';
import { createStyles } from '../../ui/createStyles';
import { Icon, type IconName } from '../../ui/Icon';
import { useSafeInsets } from '../../ui/safeArea';
import { Text } from '../../ui/Text';
import { badgeFill, colors, iconSize, radius, space, touch, typeScale } from '../../ui/theme';
import { type UnreadTotals, unreadBadgeText, unreadSpoken } from '../../vocabulary/chat/unread';

const TABS: readonly { readonly key: ShellTab; readonly label: string; readonly icon: IconName }[] = [
  { key: 'home', label: 'Home', icon: 'home' },
  { key: 'messages', label: 'Messages', icon: 'chat' },
  { key: 'friends', label: 'Friends', icon: 'friends' },
  { key: 'you', label: 'You', icon: 'person' },
];

interface TabBarProps {
  active: ShellTab;
  /** Also called for the tab that is active already. */
  onSelect: (tab: ShellTab) => void;
  homeBadge: UnreadTotals;
  messagesBadge: UnreadTotals;
  /** Friend requests that wait for an answer. */
  friendsBadge: number;
  /** An update of the app waits on the You tab. */
  youDot: boolean;
}

export function TabBar({ active, onSelect, homeBadge, messagesBadge, friendsBadge, youDot }: TabBarProps) {
  const { bottom } = useSafeInsets();
  const badges: Record<ShellTab, UnreadTotals> = {
    home: homeBadge,
    messages: messagesBadge,
    friends: { count: friendsBadge, mentions: 0 },
    you: { count: 0, mentions: 0 },
  };
  const spoken = (tab: ShellTab, label: string) => {
    const totals = badges[tab];
    if (totals.count <= 0) return label;
    return `${label}, ${tab === 'friends' ? totals.count : unreadSpoken(totals)}`;
  };
  return (
    <View role="tablist" style={[styles.bar, { paddingBottom: bottom }]}>
      {TABS.map(({ key, label, icon }) => {
        const selected = key === active;
        const color = selected ? colors.text : colors.textFaint;
        const { count, mentions } = badges[key];
        const select = () => onSelect(key);
        return (
          <Pressable
            key={key}
            role="tab"
            aria-selected={selected}
            aria-label={spoken(key, label)}
            {...pressOnSpace(select)}
            onPress={select}
            style={styles.item}
          >
            <View>
              <Icon name={icon} size={iconSize.tab} filled={selected} color={color} />
              {count > 0 && (
                <View style={[styles.badge, { backgroundColor: badgeFill(mentions) }]}>
                  <BadgeText>{unreadBadgeText({ count, mentions })}</BadgeText>
                </View>
              )}
              {key === 'you' && youDot && <View testID="update-dot" style={styles.dot} />}
            </View>
            {/* On a narrow phone, larger ones would push the last tab off the screen. */}
            <Text numberOfLines={1} maxFontSizeMultiplier={1.5} style={[styles.label, { color }]}>
              {label}
            </Text>
          </Pressable>
        );
      })}
    </View>
  );
}

const styles = createStyles({
  bar: {
    flexDirection: 'row',
    backgroundColor: colors.bg,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
  },
  item: {
    flex: 1,
    // The longest label may need more than a quarter of the bar.
    minWidth: 'auto',
    minHeight: touch.min + space.sm,
    paddingVertical: space.sm,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 3,
  },
  // Grows away from the icon, so that a long count hides no more of it than a short one.
  badge: {
    position: 'absolute',
    top: -5,
    left: 13,
    minWidth: 16,
    height: 16,
    paddingHorizontal: space.xs,
    borderRadius: radius.pill,
    alignItems: 'center',
    justifyContent: 'center',
  },
  dot: {
    position: 'absolute',
    top: -2,
    right: -4,
    width: 8,
    height: 8,
    borderRadius: radius.pill,
    backgroundColor: colors.accent,
  },
  label: { fontSize: typeScale.micro, fontWeight: '600' },
});
