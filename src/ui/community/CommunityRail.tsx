import { Pressable, ScrollView, View } from 'react-native';
import { communityUnreadTotals } from '../../vocabulary/chat/unread';
import type { Community } from '../../vocabulary/community/communities';
import { pressOnSpace } from '../browserProps';
import { BadgeText } from '../controls/BadgeText';
import { useKeptPlace } from '../controls/keptPlace';
import { cappedCount } from '../controls/listWidgets';
import { createStyles } from '../createStyles';
import { Icon } from '../Icon';
import { useSafeInsets } from '../safeArea';
import { badge, badgeTone, colors, iconSize, radius, space } from '../theme';
import { CommunityIcon } from './CommunityIcon';

const ICON = 46;
const SELECTED_CORNER = 16;
const BADGE = badge.fill + 5;

interface CommunityRailProps {
  /** In the order in which they are shown. */
  readonly communities: readonly Community[];
  readonly selectedId: string;
  /** Unread messages by channel id. */
  readonly channelUnread: ReadonlyMap<string, number>;
  readonly channelMentionUnread: ReadonlyMap<string, number>;
  /** Also called for the community that is selected already. */
  readonly onSelect: (communityId: string) => void;
  /** Opens the sheet for joining a community. */
  readonly onAdd: () => void;
}

export function CommunityRail({
  communities,
  selectedId,
  channelUnread,
  channelMentionUnread,
  onSelect,
  onAdd,
}: CommunityRailProps) {
  const { top } = useSafeInsets();
  const place = useKeptPlace('communities');
  return (
    <View style={[styles.rail, { paddingTop: top }]}>
      <ScrollView {...place} showsVerticalScrollIndicator={false} contentContainerStyle={styles.content}>
        <View role="tablist" aria-label="Communities" style={styles.tabs}>
          {communities.map((community) => {
            const ids = community.channels.map((channel) => channel.id);
            const { count, mentions } = communityUnreadTotals(ids, channelUnread, channelMentionUnread);
            return (
              <CommunityTab
                key={community.id}
                community={community}
                selected={community.id === selectedId}
                unread={count > 0 || mentions > 0}
                mentions={mentions}
                onPress={() => onSelect(community.id)}
              />
            );
          })}
        </View>
        <Pressable
          role="button"
          aria-label="Join a community"
          onPress={onAdd}
          style={({ pressed }) => [styles.slot, pressed && styles.held]}
        >
          <View style={styles.add}>
            <Icon name="plus" size={iconSize.md} color={colors.textDim} />
          </View>
        </Pressable>
      </ScrollView>
    </View>
  );
}

interface CommunityTabProps {
  readonly community: Community;
  readonly selected: boolean;
  readonly unread: boolean;
  readonly mentions: number;
  readonly onPress: () => void;
}

function CommunityTab({ community, selected, unread, mentions, onPress }: CommunityTabProps) {
  const { id, name, iconAccent, iconUrl } = community;
  return (
    <Pressable
      role="tab"
      aria-selected={selected}
      aria-label={mentions > 0 ? `${name}, ${mentions}` : name}
      {...pressOnSpace(onPress)}
      onPress={onPress}
      style={({ pressed }) => [styles.slot, pressed && styles.held]}
    >
      {(selected || unread) && (
        <View testID="rail-marker" style={[styles.marker, selected && styles.markerSelected]} />
      )}
      <View style={[styles.icon, selected && styles.iconSelected]}>
        <CommunityIcon name={name} accent={iconAccent} iconUrl={iconUrl} id={id} size={ICON} />
      </View>
      {mentions > 0 && (
        <View style={styles.badge}>
          <BadgeText>{cappedCount(mentions)}</BadgeText>
        </View>
      )}
    </Pressable>
  );
}

const styles = createStyles({
  rail: { width: 70, backgroundColor: colors.bgSunken },
  content: { paddingVertical: space.sm },
  tabs: { width: '100%' },
  slot: { width: '100%', height: ICON + space.md, alignItems: 'center', justifyContent: 'center' },
  held: { opacity: 0.7 },
  marker: {
    position: 'absolute',
    left: 0,
    width: 4,
    height: 9,
    borderTopRightRadius: 4,
    borderBottomRightRadius: 4,
    backgroundColor: colors.text,
  },
  markerSelected: { height: 40 },
  icon: { width: ICON, height: ICON, overflow: 'hidden', borderRadius: ICON / 2 },
  iconSelected: { borderRadius: SELECTED_CORNER },
  badge: {
    position: 'absolute',
    right: 5,
    bottom: 1,
    minWidth: BADGE,
    height: BADGE,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: badge.padH,
    borderRadius: radius.pill,
    borderWidth: 2.5,
    borderColor: colors.bgSunken,
    backgroundColor: badgeTone.mention,
  },
  add: {
    width: ICON,
    height: ICON,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: ICON / 2,
    borderWidth: 1.5,
    borderStyle: 'dashed',
    borderColor: colors.controlOff,
  },
});
