import { useMemo } from 'react';
import { FlatList, Pressable, useWindowDimensions, View } from 'react-native';
import { systemClock } from '../../../platform/clock';
import { compareText } from '../../../platform/locale';
import type { Friend } from '../../../vocabulary/people/people';
import { rosterSubLabel } from '../../../vocabulary/people/presence';
import { ActionButton } from '../../controls/ActionButton';
import { Avatar } from '../../controls/Avatar';
import { createStyles } from '../../createStyles';
import { BottomSheet } from '../../overlays/BottomSheet';
import { MovingRows } from '../../overlays/MovingRows';
import { sortFriends } from '../../people/friendRows';
import { Text, WrittenText } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';

interface NewMessageSheetProps {
  readonly friends: readonly Friend[];
  /** Whether presence is known; if so, it is shown and sorts the list. */
  readonly presenceLive: boolean;
  readonly onPick: (friend: Friend) => void;
  /** Opens the Friends tab. */
  readonly onFindFriends: () => void;
  readonly onClose: () => void;
}

/** Chooses a friend to write to. The sheet closes before it opens anything else. */
export function NewMessageSheet({
  friends,
  presenceLive,
  onPick,
  onFindFriends,
  onClose,
}: NewMessageSheetProps) {
  const { height } = useWindowDimensions();
  const sorted = useMemo(
    () =>
      presenceLive
        ? sortFriends(friends)
        : friends.toSorted((a, b) => compareText(a.displayName, b.displayName)),
    [friends, presenceLive],
  );
  const closeAnd = (next: () => void) => () => {
    onClose();
    next();
  };
  return (
    <BottomSheet onClose={onClose} accessibilityLabel="New message">
      <Text role="heading" style={styles.title}>
        New message
      </Text>
      {sorted.length === 0 ? (
        <View style={styles.empty}>
          <Text style={styles.hint}>
            You have no friends here yet. Add someone on the Friends tab, then message them.
          </Text>
          <ActionButton label="Add a friend" onPress={closeAnd(onFindFriends)} />
        </View>
      ) : (
        <MovingRows>
          <FlatList
            data={sorted}
            keyExtractor={(friend) => friend.userId}
            renderItem={({ item }) => (
              <FriendRow friend={item} presenceLive={presenceLive} onPress={closeAnd(() => onPick(item))} />
            )}
            bounces={false}
            overScrollMode="never"
            style={{ maxHeight: Math.round(height * 0.6) }}
          />
        </MovingRows>
      )}
    </BottomSheet>
  );
}

interface FriendRowProps {
  readonly friend: Friend;
  readonly presenceLive: boolean;
  readonly onPress: () => void;
}

function FriendRow({ friend, presenceLive, onPress }: FriendRowProps) {
  const { userId, displayName, status, lastSeen, customStatus, mobile } = friend;
  return (
    <Pressable
      role="button"
      aria-label={`Message ${displayName}`}
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.rowHeld]}
    >
      <Avatar
        size={40}
        userId={userId}
        name={displayName}
        accent={friend.avatarAccent}
        avatarUrl={friend.avatarUrl}
        status={presenceLive ? status : undefined}
      />
      <View style={styles.texts}>
        <Text numberOfLines={1} style={styles.name}>
          {displayName}
        </Text>
        {presenceLive && (
          <WrittenText numberOfLines={1} style={styles.status}>
            {rosterSubLabel(status, lastSeen, customStatus, mobile, systemClock.now())}
          </WrittenText>
        )}
      </View>
    </Pressable>
  );
}

const styles = createStyles({
  title: {
    color: colors.text,
    fontSize: 17,
    fontWeight: '700',
    paddingHorizontal: space.sm,
    paddingBottom: space.sm,
  },
  empty: { alignItems: 'center', gap: space.lg, paddingHorizontal: space.lg, paddingVertical: space.xl },
  hint: { color: colors.textDim, fontSize: typeScale.title, lineHeight: 21, textAlign: 'center' },
  row: {
    minHeight: 58,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingHorizontal: space.sm,
    paddingVertical: space.sm,
    borderRadius: radius.sm,
    // Drawn inside the row, because the scroller would cut off an outline around it.
    outlineOffset: -2,
  },
  rowHeld: { backgroundColor: colors.bgElevated },
  texts: { flex: 1, minWidth: 0, gap: 2 },
  name: { color: colors.text, fontSize: typeScale.title, fontWeight: '600' },
  status: { color: colors.textFaint, fontSize: typeScale.body },
});
