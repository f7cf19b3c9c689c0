// What the app takes from the calls. There are none yet: no control offers one, and none rings.
import type { ComponentType, ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import type { IncomingCall } from '../../calls/callInvites';
import type { TitledCall } from '../../calls/callTitle';
import type { ActiveEventCall } from '../../calls/eventCallBinding';
import type { MobileGateway } from '../../phone/mobileGateway';
import type { CallCallbacks } from '../../phone/useMobileGateway';
import type { NoticeBoard } from '../../state/stores/transientNotice';
import { Text } from '../../ui/Text';
import { colors, space, typeScale } from '../../ui/theme';
import type { Channel, Community } from '../../vocabulary/community/communities';
import type { Friend, Group, SelfUser } from '../../vocabulary/people/people';
import type { ShellTab } from '../shell/TabBar';

export interface MobileCall extends TitledCall {
  readonly phase: 'idle' | 'ringing-out' | 'active';
  readonly activeEventCall: ActiveEventCall | null;
  readonly gatewayCallbacks: CallCallbacks;
  /** Shows a notice now, or once the app is in front again and it still holds. */
  notify(text: string, stillTrue?: () => boolean): void;
  startCall(friend: Friend): void;
  joinDmCall(friend: Friend, roomId: string): void;
  joinVoiceChannel(community: Community, channel: Channel): void;
  joinGroupCall(group: Group): void;
  acceptIncoming(): void;
  declineIncoming(): void;
  leave(): void;
}

export interface MobileCallOptions {
  readonly serverUrl: string;
  readonly selfName: string;
  readonly gateway: MobileGateway;
  readonly onNotice: NoticeBoard['showNotice'];
}

/** Null where the app can make no calls. */
export const useMobileCall = (_options: MobileCallOptions): MobileCall | null => null;

/** Where in the app the person was. */
export interface CallPlace {
  readonly userId: string | null;
  readonly tab: ShellTab;
  readonly homeCommunityId: string | null;
}

export interface CallBarProps {
  readonly label: string;
  readonly title: string | null;
  readonly onReturn: () => void;
  readonly onLeave: () => void;
}

/** What the shell gets from the host around it. */
export interface CallShellProps {
  /** The way back to the running call; null while there is none to show. */
  readonly bar: CallBarProps | null;
  readonly place: CallPlace | null;
  onPlace(place: CallPlace): void;
}

export interface CallHostProps {
  readonly call: MobileCall | null;
  readonly gateway: MobileGateway;
  readonly self: SelfUser | null;
  readonly speakerByDefault: boolean;
  /** Null while the app must not show beside the call. */
  readonly shell: ((host: CallShellProps) => ReactNode) | null;
}

let place: CallPlace | null = null;
const onPlace = (next: CallPlace) => {
  place = next;
};

/** After a sign-out the next one starts at the beginning. */
export const forgetPlace = (): void => {
  place = null;
};

/** Keeps the shell's place while somebody is signed in. */
export const CallHost = ({ shell }: CallHostProps) => shell?.({ bar: null, place, onPlace });

export const CallBar = null as ComponentType<CallBarProps & { readonly topInset: number }> | null;

export const IncomingCallScreen = null as ComponentType<{
  readonly from: IncomingCall['from'];
  readonly kind: IncomingCall['kind'];
  readonly onAccept: () => void;
  readonly onDecline: () => void;
}> | null;

export const ProbeScreen = null as ComponentType<{
  readonly inCall: boolean;
  readonly onClose: () => void;
}> | null;

/** Stands in for the app on a locked phone. */
export const LockedScreen = () => (
  <View style={styles.locked}>
    <Text style={styles.product}>Rozerivu</Text>
    <Text style={styles.line}>Unlock your phone to continue</Text>
  </View>
);

const styles = StyleSheet.create({
  locked: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.sm,
    backgroundColor: colors.bg,
  },
  product: { color: colors.text, fontSize: 28, fontWeight: '700' },
  line: { color: colors.textFaint, fontSize: typeScale.bodyLg },
});
