// The buttons at the foot of a profile: remove, block, unblock and report.
import { StyleSheet, View } from 'react-native';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { SEND_ONCE_ONLINE } from '../../../vocabulary/chat/pendingRows';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { confirmBlockUser, confirmRemoveFriend } from '../friendDialogs';
import { DangerRow } from './ProfileActions';
import type { ProfileRelationship } from './profileCard';

interface ProfileEndingsProps {
  readonly userId: string;
  readonly name: string;
  readonly relationship: ProfileRelationship;
  readonly people: Pick<MobileGateway['people'], 'removeFriend' | 'blockUser' | 'unblockUser'>;
  readonly isOnline: boolean;
  readonly onBack: () => void;
  readonly onParted: () => void;
  readonly onReport: () => void;
}

export function ProfileEndings(props: ProfileEndingsProps) {
  const { userId, name, relationship, people, isOnline, onBack, onParted, onReport } = props;
  if (relationship === 'self') return null;
  const andThen = (act: (userId: string) => void, leave: () => void) => () => {
    act(userId);
    leave();
  };
  if (relationship === 'blocked')
    return <Unblock name={name} isOnline={isOnline} onPress={andThen(people.unblockUser, onBack)} />;
  return (
    <View style={styles.dangers}>
      {relationship === 'friend' && (
        <DangerRow
          icon="personRemove"
          label="Remove friend"
          onPress={() => confirmRemoveFriend(name, andThen(people.removeFriend, onParted))}
        />
      )}
      <DangerRow
        icon="ban"
        label={`Block ${name}`}
        onPress={() => confirmBlockUser(name, andThen(people.blockUser, onParted))}
      />
      <DangerRow icon="flag" label={`Report ${name}`} onPress={onReport} />
    </View>
  );
}

interface UnblockProps extends Pick<ProfileEndingsProps, 'name' | 'isOnline'> {
  readonly onPress: () => void;
}

/** Nobody can be unblocked while offline. */
const Unblock = ({ name, isOnline, onPress }: UnblockProps) => (
  <View style={styles.unblock}>
    <View style={styles.unblockRow}>
      <ActionButton
        tone="plain"
        small
        wide
        label="Unblock"
        spoken={`Unblock ${name}`}
        disabled={!isOnline}
        onPress={onPress}
      />
    </View>
    {!isOnline && (
      <Text role="status" style={styles.note}>
        {SEND_ONCE_ONLINE}
      </Text>
    )}
    <Text style={styles.note}>
      Unblocking doesn't add them back as a friend — either of you can send a new request.
    </Text>
  </View>
);

const styles = createStyles({
  unblock: { gap: space.sm },
  unblockRow: { flexDirection: 'row' },
  note: { color: colors.textDim, fontSize: typeScale.body, lineHeight: 18 },
  dangers: {
    paddingTop: space.sm,
    borderTopWidth: StyleSheet.hairlineWidth,
    borderTopColor: colors.border,
  },
});
