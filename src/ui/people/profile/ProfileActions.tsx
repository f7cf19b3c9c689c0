// The buttons of a profile, by the relationship with that person.
import { Pressable } from 'react-native';
import { ActionButton, SMALL_BUTTON_HEIGHT } from '../../controls/ActionButton';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { Icon, type IconName } from '../../Icon';
import { NewlyShown } from '../../overlays/NewlyShown';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../../theme';
import { ACCEPTING, DECLINING } from '../friendTexts';
import type { ProfileRelationship } from './profileCard';

interface ProfileActionsProps {
  readonly relationship: ProfileRelationship;
  readonly name: string;
  /** False until the server has sent the handle, which a friend request needs. */
  readonly canAdd: boolean;
  readonly callBusy: boolean;
  /** Whether the person has accepted the friend request, until the server's list shows the answer. */
  readonly accepted: boolean | undefined;
  readonly onMessage: () => void;
  readonly onCall?: () => void;
  readonly onAdd: () => void;
  readonly onRespond: (accept: boolean) => void;
}

export function ProfileActions(props: ProfileActionsProps) {
  const { relationship, name, canAdd, callBusy, accepted, onMessage, onCall, onAdd, onRespond } = props;
  switch (relationship) {
    case 'self':
    case 'blocked':
      return null;
    case 'friend':
      return (
        <NewlyShown question={relationship} style={styles.row}>
          <ActionButton
            small
            wide
            icon="chat"
            label="Message"
            spoken={`Message ${name}`}
            onPress={onMessage}
          />
          {onCall && (
            <IconButton
              name="phone"
              variant="accent"
              size={SMALL_BUTTON_HEIGHT}
              disabled={callBusy}
              accessibilityLabel={`Call ${name}`}
              onPress={onCall}
            />
          )}
        </NewlyShown>
      );
    case 'incoming':
      return (
        <NewlyShown question={relationship} style={styles.row}>
          <ActionButton
            small
            wide
            icon="check"
            label={accepted === true ? ACCEPTING : 'Accept'}
            spoken={`Accept friend request from ${name}`}
            busy={accepted === true}
            onPress={() => onRespond(true)}
          />
          <ActionButton
            tone="plain"
            small
            wide
            label={accepted === false ? DECLINING : 'Decline'}
            spoken={`Decline friend request from ${name}`}
            busy={accepted === false}
            onPress={() => onRespond(false)}
          />
        </NewlyShown>
      );
    case 'outgoing':
      return (
        <NewlyShown question={relationship} style={styles.row}>
          <ActionButton tone="plain" small wide disabled label="Friend request sent" />
        </NewlyShown>
      );
    case 'none':
      return (
        <NewlyShown question={relationship} style={styles.row}>
          <ActionButton
            small
            wide
            icon="personAdd"
            label={canAdd ? 'Add friend' : 'Loading…'}
            spoken={`Add ${name} as a friend`}
            disabled={!canAdd}
            onPress={onAdd}
          />
        </NewlyShown>
      );
  }
}

interface DangerRowProps {
  readonly icon: IconName;
  readonly label: string;
  readonly onPress: () => void;
}

export const DangerRow = ({ icon, label, onPress }: DangerRowProps) => (
  <Pressable
    role="button"
    onPress={onPress}
    style={({ pressed }) => [styles.danger, pressed && styles.dangerPressed]}
  >
    <Icon name={icon} size={iconSize.md} color={colors.dangerText} />
    <Text numberOfLines={1} style={styles.dangerText}>
      {label}
    </Text>
  </Pressable>
);

const styles = createStyles({
  row: { maxWidth: 480, flexDirection: 'row', flexWrap: 'wrap', gap: space.md },
  danger: {
    minHeight: touch.min,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    marginHorizontal: -space.sm,
    paddingHorizontal: space.sm,
    borderRadius: radius.sm,
  },
  dangerPressed: { backgroundColor: colors.bgElevated },
  dangerText: { flexShrink: 1, color: colors.dangerText, fontSize: typeScale.title },
});
