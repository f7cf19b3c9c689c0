import { memo } from 'react';
import { View } from 'react-native';
import type { MobileGateway } from '../../phone/mobileGateway';
import { unreadSpoken } from '../../vocabulary/chat/unread';
import type { Friend, ProfileTarget, RequestEntry } from '../../vocabulary/people/people';
import { STATUS_LABEL } from '../../vocabulary/people/presence';
import { ActionButton } from '../controls/ActionButton';
import { IconButton } from '../controls/IconButton';
import { JoinChip, UnreadPill } from '../controls/listWidgets';
import { createStyles } from '../createStyles';
import { EMPTY_LINE, Text } from '../Text';
import { colors, space, typeScale } from '../theme';
import type { FriendRow } from './friendRows';
import { ACCEPTING, DECLINING, FRIEND_REQUEST_WAITING } from './friendTexts';
import { PersonRow } from './PersonRow';
import { useFriendAnswer } from './useFriendAnswer';

/** What the rows can do. Has to be the same object at each rendering, or all memoised rows render again. */
export interface FriendListActions {
  readonly openDm: (friend: Friend) => void;
  readonly openProfile: (person: ProfileTarget) => void;
  readonly call?: (friend: Friend) => void;
  readonly join?: (friend: Friend, roomId: string) => void;
  readonly offerMore: (friend: Friend) => void;
  readonly respond: (userId: string, accept: boolean) => void;
  readonly withdraw: (userId: string, name: string) => void;
  readonly unblock: (userId: string) => void;
}

interface FriendItemProps {
  readonly friend: Friend;
  /** False while the connection is gone, which makes all presence unknown. */
  readonly presenceLive: boolean;
  readonly sub?: string;
  readonly unread: number;
  readonly mentions: number;
  /** The room of a running call with this friend. */
  readonly roomId?: string;
  readonly callBusy: boolean;
  readonly hintId: string;
  readonly actions: FriendListActions;
}

export const FriendItem = memo(function FriendItem(props: FriendItemProps) {
  const { friend, presenceLive, sub, unread, mentions, roomId, callBusy, hintId, actions } = props;
  const { call, join } = actions;
  const name = friend.displayName;
  const status = presenceLive ? STATUS_LABEL[friend.status] : undefined;
  const spoken = [
    `Chat with ${name}`,
    // A custom status stands in place of this one.
    !sub?.startsWith(status ?? '') && status,
    sub,
    unread > 0 && unreadSpoken({ count: unread, mentions }),
  ];
  return (
    <PersonRow
      person={friend}
      status={presenceLive ? friend.status : undefined}
      sub={sub ?? EMPTY_LINE}
      press={{
        id: friend.userId,
        spoken: spoken.filter(Boolean).join(', '),
        hintId,
        onPress: () => actions.openDm(friend),
        onLongPress: () => actions.offerMore(friend),
      }}
      onOpenProfile={() => actions.openProfile(friend)}
      mark={<UnreadPill count={unread} mentions={mentions} />}
    >
      {call && roomId === undefined && (
        <IconButton
          name="phone"
          variant="plain"
          accessibilityLabel={`Call ${name}`}
          disabled={callBusy}
          onPress={() => call(friend)}
        />
      )}
      {join && roomId !== undefined && (
        <JoinChip
          accessibilityLabel={`Join ${name}'s call`}
          disabled={callBusy}
          onPress={() => join(friend, roomId)}
        />
      )}
    </PersonRow>
  );
});

interface RequestItemProps {
  readonly gateway: MobileGateway;
  readonly person: RequestEntry;
  readonly actions: FriendListActions;
}

/** A friend request to the person. Once answered, it says so until the server's list no longer has it. */
export const RequestItem = memo(function RequestItem({ gateway, person, actions }: RequestItemProps) {
  const { userId, username, displayName: name } = person;
  const accepted = useFriendAnswer(gateway, userId);
  const text = accepted === undefined ? { handle: username } : { sub: accepted ? ACCEPTING : DECLINING };
  return (
    <PersonRow person={person} {...text} onOpenProfile={() => actions.openProfile(person)}>
      <View style={styles.buttons}>
        <IconButton
          name="check"
          variant="success"
          accessibilityLabel={`Accept friend request from ${name}`}
          busy={accepted === true}
          onPress={() => actions.respond(userId, true)}
        />
        <IconButton
          name="close"
          accessibilityLabel={`Decline friend request from ${name}`}
          busy={accepted === false}
          onPress={() => actions.respond(userId, false)}
        />
      </View>
    </PersonRow>
  );
});

interface OtherItemProps {
  readonly row: Exclude<FriendRow, { kind: 'friend' | 'incoming' }>;
  /** Nobody can be unblocked while offline. */
  readonly isOnline: boolean;
  readonly actions: FriendListActions;
}

/** A row for a sent friend request or a blocked person, or a heading. */
export const OtherItem = memo(function OtherItem({ row, isOnline, actions }: OtherItemProps) {
  if (row.kind === 'heading') {
    return (
      <Text role="heading" style={styles.heading}>
        {row.text}
      </Text>
    );
  }
  const { kind, person } = row;
  const { userId, displayName: name } = person;
  const openProfile = () => actions.openProfile(person);
  if (kind === 'outgoing') {
    return (
      <PersonRow person={person} sub={FRIEND_REQUEST_WAITING} onOpenProfile={openProfile}>
        <IconButton
          name="close"
          accessibilityLabel={`Cancel friend request to ${name}`}
          onPress={() => actions.withdraw(userId, name)}
        />
      </PersonRow>
    );
  }
  return (
    <PersonRow person={person} sub="Blocked" onOpenProfile={openProfile}>
      <ActionButton
        tone="plain"
        small
        label="Unblock"
        spoken={`Unblock ${name}`}
        disabled={!isOnline}
        onPress={() => actions.unblock(userId)}
      />
    </PersonRow>
  );
});

const styles = createStyles({
  buttons: { flexDirection: 'row', alignItems: 'center', gap: space.md },
  heading: {
    paddingHorizontal: space.lg,
    paddingTop: space.md,
    paddingBottom: space.xs,
    color: colors.textFaint,
    fontSize: typeScale.meta,
    fontWeight: '700',
  },
});
