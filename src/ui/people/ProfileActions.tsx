// What a person can do about somebody, on their profile.
import { Pressable, StyleSheet, View } from 'react-native';
import { HitArea } from '../HitArea';
import { Icon, type IconName } from '../Icon';
import { IconButton } from '../IconButton';
import { Text } from '../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../theme';
import type { ProfileRelationship } from './profileCard';

interface ActionProps {
  readonly label: string;
  readonly icon?: IconName;
  readonly spoken?: string;
  readonly plain?: boolean;
  readonly disabled?: boolean;
  readonly onPress?: () => void;
}

export const ProfileAction = ({
  label,
  icon,
  spoken,
  plain = false,
  disabled = false,
  onPress,
}: ActionProps) => (
  <Pressable
    role="button"
    aria-label={spoken}
    aria-disabled={disabled}
    disabled={disabled}
    onPress={onPress}
    style={({ pressed }) => [
      styles.action,
      plain ? styles.plain : styles.primary,
      disabled ? styles.disabled : pressed && styles.pressed,
    ]}
  >
    <HitArea y={(touch.min - ACTION_HEIGHT) / 2} />
    {icon && <Icon name={icon} size={iconSize.sm} color={plain ? colors.text : colors.onAccent} />}
    <Text numberOfLines={1} style={[styles.actionText, plain && styles.plainText]}>
      {label}
    </Text>
  </Pressable>
);

export interface ProfileActionsProps {
  readonly relationship: ProfileRelationship;
  readonly name: string;
  /** False until the server has told the handle. */
  readonly canAdd: boolean;
  readonly callBusy: boolean;
  readonly onMessage: () => void;
  readonly onCall?: () => void;
  readonly onAdd: () => void;
  readonly onRespond: (accept: boolean) => void;
}

export function ProfileActions(props: ProfileActionsProps) {
  const { relationship, name, canAdd, callBusy, onMessage, onCall, onAdd, onRespond } = props;
  switch (relationship) {
    case 'self':
    case 'blocked':
      return null;
    case 'friend':
      return (
        <View style={styles.row}>
          <ProfileAction icon="chat" label="Message" spoken={`Message ${name}`} onPress={onMessage} />
          {onCall && (
            <IconButton
              name="phone"
              variant="accent"
              size={ACTION_HEIGHT}
              disabled={callBusy}
              accessibilityLabel={`Call ${name}`}
              onPress={onCall}
            />
          )}
        </View>
      );
    case 'incoming':
      return (
        <View style={styles.row}>
          <ProfileAction
            icon="check"
            label="Accept"
            spoken={`Accept friend request from ${name}`}
            onPress={() => onRespond(true)}
          />
          <ProfileAction
            plain
            label="Decline"
            spoken={`Decline friend request from ${name}`}
            onPress={() => onRespond(false)}
          />
        </View>
      );
    case 'outgoing':
      return (
        <View style={styles.row}>
          <ProfileAction plain disabled label="Friend request sent" />
        </View>
      );
    case 'none':
      return (
        <View style={styles.row}>
          <ProfileAction
            icon="personAdd"
            label={canAdd ? 'Add friend' : 'Loading…'}
            spoken={`Add ${name} as a friend`}
            disabled={!canAdd}
            onPress={onAdd}
          />
        </View>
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

const ACTION_HEIGHT = 44;

const styles = StyleSheet.create({
  row: { flexDirection: 'row', gap: space.md },
  action: {
    flex: 1,
    minWidth: 0,
    height: ACTION_HEIGHT,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.sm,
    paddingHorizontal: space.md,
    borderRadius: radius.pill,
  },
  primary: { backgroundColor: colors.accent },
  plain: { backgroundColor: colors.bgInput },
  disabled: { opacity: 0.5 },
  pressed: { opacity: 0.65 },
  actionText: { flexShrink: 1, color: colors.onAccent, fontSize: typeScale.title, fontWeight: '700' },
  plainText: { color: colors.text },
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
