import { useCallback, useMemo, useState } from 'react';
import { ActivityIndicator, Pressable, View } from 'react-native';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { useLatest } from '../../../state/hooks/useLatest';
import { useLazyCode } from '../../../state/hooks/useLazyCode';
import { useMidnightRefresh } from '../../../state/hooks/useMidnightRefresh';
import { useOverdue } from '../../../state/hooks/useOverdue';
import { lazyCode } from '../../../state/lazyCode';
import type { Friend, Group, ProfileTarget } from '../../../vocabulary/people/people';
import { ActionButton } from '../../controls/ActionButton';
import { IconButton } from '../../controls/IconButton';
import { RowList } from '../../controls/RowList';
import { TabHeader } from '../../controls/TabHeader';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, typeScale } from '../../theme';
import { ConversationRow, type ConversationRowActions } from './ConversationRow';
import {
  conversationRowKey,
  type ConversationRow as Row,
  type SecretConversations,
} from './conversationList';
import { useConversationRows } from './useConversationRows';

const newMessageSheet = lazyCode(() => import('./NewMessageSheet'));

const LIST_TIMEOUT_MS = 8000;

export interface MessagesScreenProps {
  readonly selfUserId: string | null;
  readonly gateway: MobileGateway;
  /** Absent while secret chats are off. */
  readonly secret?: SecretConversations & { open(userId: string): void };
  /** A call is running, so no other can be joined. */
  readonly callBusy?: boolean;
  /** Absent if the server has no search. */
  readonly onOpenSearch?: () => void;
  readonly onOpenDm: (friend: Friend) => void;
  readonly onOpenGroup: (group: Group) => void;
  readonly onOpenProfile: (profile: ProfileTarget) => void;
  /** Absent, like `onJoinGroup`, if the app can't make calls. */
  readonly onJoin?: (friend: Friend, roomId: string) => void;
  readonly onJoinGroup?: (group: Group) => void;
  /** Opens the Friends tab. */
  readonly onFindFriends: () => void;
}

/** All direct, group and secret conversations: first those with a running call, then by latest activity. */
export function MessagesScreen(props: MessagesScreenProps) {
  const { selfUserId, gateway, secret, callBusy = false, onOpenSearch, onOpenDm, onFindFriends } = props;
  const rows = useConversationRows(gateway, selfUserId, secret);
  const presenceLive = useGatewayValue(gateway, (g) => g.presenceLive);
  const pending = useGatewayValue(gateway, (g) => g.conversations.list === null);
  const overdue = useOverdue(pending, LIST_TIMEOUT_MS);
  const [choosing, setChoosing] = useState(false);
  const startMessage = () => setChoosing(true);

  const actions = useRowActions(props);
  const today = useMidnightRefresh();
  const drawRow = useCallback(
    (row: Row) => (
      <ConversationRow
        row={row}
        today={today}
        presenceLive={presenceLive}
        callBusy={callBusy}
        actions={actions}
      />
    ),
    [today, presenceLive, callBusy, actions],
  );

  return (
    <View style={styles.screen}>
      <TabHeader title="Messages">
        {onOpenSearch && (
          <IconButton
            name="search"
            nativeID="open-search"
            accessibilityLabel="Search all messages"
            onPress={onOpenSearch}
          />
        )}
      </TabHeader>
      {rows.length === 0 ? (
        <Empty loading={pending && !overdue} onStartMessage={startMessage} />
      ) : (
        <>
          <RowList
            name="messages"
            rows={rows}
            keyOf={conversationRowKey}
            drawRow={drawRow}
            contentContainerStyle={styles.list}
          />
          <NewMessageButton onPress={startMessage} />
        </>
      )}
      {choosing && (
        <ChooseFriend
          gateway={gateway}
          presenceLive={presenceLive}
          onPick={onOpenDm}
          onFindFriends={onFindFriends}
          onClose={() => setChoosing(false)}
        />
      )}
    </View>
  );
}

/** The shell may pass new functions at each rendering; the same object here keeps the rows from rendering again. */
function useRowActions(props: MessagesScreenProps): ConversationRowActions {
  const latest = useLatest(props);
  const canJoin = props.onJoin !== undefined;
  return useMemo(
    () => ({
      open(row) {
        switch (row.kind) {
          case 'dm':
            return latest.current.onOpenDm(row.friend);
          case 'group':
            return latest.current.onOpenGroup(row.group);
          case 'secret':
            return latest.current.secret?.open(row.id);
        }
      },
      openProfile: (profile) => latest.current.onOpenProfile(profile),
      join: canJoin
        ? (row) => {
            if (row.kind === 'group') latest.current.onJoinGroup?.(row.group);
            else if (row.kind === 'dm' && row.live) latest.current.onJoin?.(row.friend, row.live.roomId);
          }
        : undefined,
    }),
    [latest, canJoin],
  );
}

interface EmptyProps {
  readonly loading: boolean;
  readonly onStartMessage: () => void;
}

const Empty = ({ loading, onStartMessage }: EmptyProps) => (
  <View style={styles.empty}>
    {loading ? (
      <ActivityIndicator color={colors.textFaint} />
    ) : (
      <Icon name="chat" size={40} strokeWidth={1.4} color={colors.textFaint} />
    )}
    <Text role="status" style={styles.emptyText}>
      {loading ? 'Loading your conversations…' : 'No conversations yet.'}
    </Text>
    {!loading && <ActionButton label="Message a friend" onPress={onStartMessage} />}
  </View>
);

const NewMessageButton = ({ onPress }: { readonly onPress: () => void }) => (
  <Pressable
    role="button"
    onPress={onPress}
    style={({ pressed }) => [styles.newMessage, pressed && styles.newMessageHeld]}
  >
    <Icon name="pencil" size={iconSize.sm} color={colors.onAccent} />
    <Text style={styles.newMessageText}>New message</Text>
  </Pressable>
);

interface ChooseFriendProps {
  readonly gateway: MobileGateway;
  readonly presenceLive: boolean;
  readonly onPick: (friend: Friend) => void;
  readonly onFindFriends: () => void;
  readonly onClose: () => void;
}

function ChooseFriend({ gateway, ...sheet }: ChooseFriendProps) {
  const code = useLazyCode(newMessageSheet);
  const friends = useGatewayValue(gateway, (g) => g.people.friends);
  const blockedIds = useGatewayValue(gateway, (g) => g.people.blockedIds);
  const offered = useMemo(
    () => friends.filter((friend) => !blockedIds.has(friend.userId)),
    [friends, blockedIds],
  );
  return code && <code.NewMessageSheet friends={offered} {...sheet} />;
}

const styles = createStyles({
  screen: { flex: 1, backgroundColor: colors.bg },
  // Lets the last row scroll clear of the button for a new message.
  list: { paddingBottom: 84 },
  empty: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.lg,
    padding: space.xl,
    paddingBottom: 80,
  },
  emptyText: { color: colors.textDim, fontSize: typeScale.title, textAlign: 'center' },
  newMessage: {
    position: 'absolute',
    right: space.lg,
    bottom: space.lg,
    height: 52,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingHorizontal: 20,
    borderRadius: radius.pill,
    backgroundColor: colors.accent,
    boxShadow: '0 4px 14px rgba(0,0,0,0.45)',
  },
  newMessageHeld: { backgroundColor: colors.accentDeep },
  newMessageText: { color: colors.onAccent, fontSize: typeScale.title, fontWeight: '700' },
});
