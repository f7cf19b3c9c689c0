import { useCallback, useId, useMemo, useState } from 'react';
import { View } from 'react-native';
import type { MobileGateway } from '../../phone/mobileGateway';
import { useGatewayValue } from '../../phone/useGatewayValue';
import { useLatest } from '../../state/hooks/useLatest';
import { useMinute } from '../../state/hooks/useMinute';
import type { Friend, ProfileTarget, SelfUser } from '../../vocabulary/people/people';
import { rosterSubLabel } from '../../vocabulary/people/presence';
import { ActionButton } from '../controls/ActionButton';
import { IconButton } from '../controls/IconButton';
import { useKeptText } from '../controls/keptText';
import { Segments } from '../controls/listWidgets';
import { RowList } from '../controls/RowList';
import { SpokenHint } from '../controls/SpokenHint';
import { TabHeader } from '../controls/TabHeader';
import { createStyles } from '../createStyles';
import { Icon } from '../Icon';
import { useBackLayer } from '../overlays/backLayers';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';
import { AddFriendCard } from './AddFriendCard';
import { useAddFriendFeedback } from './addFriendFeedback';
import { FriendItem, type FriendListActions, OtherItem, RequestItem } from './FriendListRow';
import {
  confirmBlockUser,
  confirmCancelRequest,
  confirmRemoveFriend,
  openFriendActions,
} from './friendDialogs';
import { type FriendRow, type FriendSegment, friendRowKey, friendRows, friendSegments } from './friendRows';
import { profileTargetOf } from './profile/profileCard';

export interface FriendsScreenProps {
  readonly gateway: MobileGateway;
  readonly self: Pick<SelfUser, 'username'> | null;
  readonly initialSegment?: FriendSegment;
  /** Opens with the card for adding a friend. */
  readonly initialAdding?: boolean;
  readonly onOpenDm: (friend: Friend) => void;
  readonly onOpenProfile: (target: ProfileTarget) => void;
  /** Absent, like `onJoin`, if the app can't make calls. */
  readonly onCall?: (friend: Friend) => void;
  readonly onJoin?: (friend: Friend, roomId: string) => void;
  /** A call is running, so no other can start. */
  readonly callBusy?: boolean;
}

const EMPTY: Readonly<Record<FriendSegment, string>> = {
  friends: 'No friends yet. Add someone by their full handle — it looks like Name#1234.',
  pending: 'No pending requests.',
  blocked: '',
};

/** Friends, requests in both directions, blocked people, and the card for adding a friend. */
export function FriendsScreen(props: FriendsScreenProps) {
  const { gateway, self, initialSegment = 'friends', initialAdding = false } = props;
  const lists = useFriendLists(gateway);
  const [chosen, setChosen] = useState(initialSegment);
  const segment = chosen === 'blocked' && lists.blocked.length === 0 ? 'friends' : chosen;
  const rows = useMemo(() => friendRows(segment, lists), [segment, lists]);
  const online = useGatewayValue(gateway, (g) => g.authed);
  const friendError = useGatewayValue(gateway, (g) => g.people.friendError);
  const { landed, submit, reset } = useAddFriendFeedback(gateway);
  const handle = useKeptText('handle of a friend');
  const [adding, setAdding] = useState(initialAdding || handle.get() !== '');
  const showCard = (open: boolean) => {
    reset();
    handle.set('');
    setAdding(open);
  };
  useBackLayer(adding, 'addFriend', () => showCard(false));
  const hintId = useId();
  const drawRow = useRowDrawing(props, hintId);

  return (
    <View style={styles.screen}>
      <TabHeader title="Friends">
        <IconButton
          name="personAdd"
          variant={adding ? 'accent' : 'ghost'}
          expanded={adding}
          accessibilityLabel="Add a friend"
          onPress={() => showCard(!adding)}
        />
      </TabHeader>
      <View style={styles.segments}>
        <Segments
          label="Friend lists"
          segments={friendSegments(lists)}
          active={segment}
          onSelect={setChosen}
        />
      </View>
      <RowList
        name="friends"
        rows={rows}
        keyOf={friendRowKey}
        drawRow={drawRow}
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={styles.list}
        header={
          adding ? (
            <View style={styles.card}>
              <AddFriendCard
                selfHandle={self?.username ?? null}
                kept={handle}
                online={online}
                error={friendError}
                landed={landed}
                onSubmit={submit}
                onClearError={gateway.people.clearFriendError}
                onClose={() => showCard(false)}
              />
            </View>
          ) : null
        }
        empty={
          <Empty
            text={EMPTY[segment]}
            onAdd={segment === 'friends' && !adding ? () => showCard(true) : null}
          />
        }
      />
      <SpokenHint id={hintId} text="Long-press for more actions." />
    </View>
  );
}

function useFriendLists(gateway: MobileGateway) {
  const friends = useGatewayValue(gateway, (g) => g.people.friends);
  const incoming = useGatewayValue(gateway, (g) => g.people.incoming);
  const outgoing = useGatewayValue(gateway, (g) => g.people.outgoing);
  const blocked = useGatewayValue(gateway, (g) => g.people.blocked);
  return useMemo(() => ({ friends, incoming, outgoing, blocked }), [friends, incoming, outgoing, blocked]);
}

/** Gives each row only values that concern it, so that a change to one person renders one row. */
function useRowDrawing(props: FriendsScreenProps, hintId: string) {
  const { gateway, callBusy = false } = props;
  const actions = useListActions(props);
  const isOnline = useGatewayValue(gateway, (g) => g.authed);
  const presenceLive = useGatewayValue(gateway, (g) => g.presenceLive);
  const unread = useGatewayValue(gateway, (g) => g.dms.unread);
  const mentionUnread = useGatewayValue(gateway, (g) => g.dms.mentionUnread);
  const dmCalls = useGatewayValue(gateway, (g) => g.calls.dmCalls);
  const now = useMinute();
  return useCallback(
    (item: FriendRow) => {
      if (item.kind === 'incoming')
        return <RequestItem gateway={gateway} person={item.person} actions={actions} />;
      if (item.kind !== 'friend') return <OtherItem row={item} isOnline={isOnline} actions={actions} />;
      const { userId, status, lastSeen, customStatus, mobile } = item.person;
      return (
        <FriendItem
          friend={item.person}
          presenceLive={presenceLive}
          sub={presenceLive ? rosterSubLabel(status, lastSeen, customStatus, mobile, now) : undefined}
          unread={unread.get(userId) ?? 0}
          mentions={mentionUnread.get(userId) ?? 0}
          roomId={dmCalls.get(userId)?.roomId}
          callBusy={callBusy}
          hintId={hintId}
          actions={actions}
        />
      );
    },
    [gateway, actions, isOnline, presenceLive, unread, mentionUnread, dmCalls, now, callBusy, hintId],
  );
}

function useListActions(props: FriendsScreenProps): FriendListActions {
  const latest = useLatest(props);
  const canCall = props.onCall !== undefined;
  return useMemo(() => {
    const gateway = () => latest.current.gateway;
    return {
      openDm: (friend) => latest.current.onOpenDm(friend),
      openProfile: (person) => latest.current.onOpenProfile(profileTargetOf(person)),
      ...(canCall && {
        call: (friend) => latest.current.onCall?.(friend),
        join: (friend, roomId) => latest.current.onJoin?.(friend, roomId),
      }),
      offerMore: ({ userId, username, displayName }) =>
        openFriendActions({
          displayName,
          username,
          onRemove: () => confirmRemoveFriend(displayName, () => gateway().people.removeFriend(userId)),
          onBlock: () => confirmBlockUser(displayName, () => gateway().people.blockUser(userId)),
        }),
      respond: (userId, accept) => gateway().people.respondFriend(userId, accept),
      withdraw: (userId, name) =>
        confirmCancelRequest(name, () => {
          // If the request was accepted meanwhile, this would end the new friendship.
          const waits = gateway().people.outgoing.some((person) => person.userId === userId);
          if (waits) gateway().people.removeFriend(userId);
        }),
      unblock: (userId) => gateway().people.unblockUser(userId),
    };
  }, [latest, canCall]);
}

const Empty = ({ text, onAdd }: { readonly text: string; readonly onAdd: (() => void) | null }) => (
  <View style={styles.empty}>
    <Icon name="friends" size={40} strokeWidth={1.4} color={colors.textFaint} />
    <Text style={styles.emptyText}>{text}</Text>
    {onAdd && <ActionButton label="Add a friend" onPress={onAdd} />}
  </View>
);

const styles = createStyles({
  screen: { flex: 1, backgroundColor: colors.bg },
  segments: { paddingHorizontal: space.lg, paddingBottom: space.sm },
  list: { flexGrow: 1, paddingBottom: space.lg },
  card: { paddingHorizontal: space.md, paddingVertical: space.sm },
  empty: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', gap: space.lg, padding: space.xl },
  emptyText: {
    maxWidth: 300,
    color: colors.textDim,
    fontSize: typeScale.title,
    lineHeight: 21,
    textAlign: 'center',
  },
});
