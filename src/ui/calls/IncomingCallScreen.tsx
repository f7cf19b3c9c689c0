import { Pressable, useWindowDimensions, View } from 'react-native';
import type { IncomingCall } from '../../calls/callInvites';
import { Avatar } from '../controls/Avatar';
import { createStyles } from '../createStyles';
import { Icon, type IconName } from '../Icon';
import { useSafeInsets } from '../safeArea';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';

interface IncomingCallScreenProps extends Pick<IncomingCall, 'from' | 'kind'> {
  readonly onAccept: () => void;
  readonly onDecline: () => void;
}

/** On a lower screen, such as a phone on its side, the answers stand beside the caller instead of below. */
const LOW = 340;

export function IncomingCallScreen({ from, kind, onAccept, onDecline }: IncomingCallScreenProps) {
  const { top, bottom } = useSafeInsets();
  const { height } = useWindowDimensions();
  const isLow = height < LOW;
  const isVideo = kind === 'video';
  return (
    <View
      testID="incoming-call"
      style={[
        styles.screen,
        isLow && styles.beside,
        { paddingTop: top + space.xl, paddingBottom: bottom + space.xl },
      ]}
    >
      <View style={[styles.caller, isLow && styles.callerBeside, { paddingTop: height / 25 }]}>
        <Avatar
          size={96}
          name={from.displayName}
          userId={from.userId}
          accent={from.avatarAccent}
          avatarUrl={from.avatarUrl}
        />
        <Text role="heading" numberOfLines={1} style={styles.name}>
          {from.displayName}
        </Text>
        <Text style={styles.line}>{isVideo ? 'wants to video call…' : 'is calling…'}</Text>
      </View>
      <View style={[styles.actions, isLow && styles.actionsBeside]}>
        <RingAction label="Decline" icon="hangup" tint={colors.danger} onPress={onDecline} />
        <RingAction
          label="Accept"
          icon={isVideo ? 'video' : 'phone'}
          tint={colors.success}
          onPress={onAccept}
        />
      </View>
    </View>
  );
}

interface RingActionProps {
  readonly label: string;
  readonly icon: IconName;
  readonly tint: string;
  readonly onPress: () => void;
}

const RingAction = ({ label, icon, tint, onPress }: RingActionProps) => (
  <Pressable
    role="button"
    aria-label={label}
    onPress={onPress}
    style={({ pressed }) => [styles.action, pressed && styles.pressed]}
  >
    <View style={[styles.circle, { backgroundColor: tint }]}>
      <Icon name={icon} size={32} color={colors.onAccent} />
    </View>
    <Text style={styles.label}>{label}</Text>
  </Pressable>
);

const styles = createStyles({
  screen: { flex: 1, justifyContent: 'space-between', backgroundColor: colors.bg },
  beside: { flexDirection: 'row', alignItems: 'center' },
  /** A width, because `flex` would add the padding to it and push "Accept" off a narrow screen. */
  callerBeside: { width: '45%' },
  actionsBeside: { flex: 1 },
  caller: { alignItems: 'center', gap: space.sm, paddingHorizontal: space.xl },
  name: { color: colors.text, fontSize: 28, fontWeight: '700', paddingTop: space.sm },
  line: { color: colors.textDim, fontSize: typeScale.titleLg },
  actions: { flexDirection: 'row', justifyContent: 'space-evenly' },
  action: { alignItems: 'center', gap: space.sm },
  circle: { width: 76, height: 76, alignItems: 'center', justifyContent: 'center', borderRadius: 38 },
  label: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '600' },
  pressed: { opacity: 0.75 },
});
