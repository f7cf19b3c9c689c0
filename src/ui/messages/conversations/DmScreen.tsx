import { useState } from 'react';
import { useGiven } from '../../../state/hooks/useGiven';
import type { ProfileTarget } from '../../../vocabulary/people/people';
import { Avatar } from '../../controls/Avatar';
import { ConnectionWaitLine, useConnectionWait } from '../../controls/connectionWait';
import { IconButton } from '../../controls/IconButton';
import { profileTargetOf } from '../../people/profile/profileCard';
import type { ThreadMenuRow } from '../../thread/sheets/ThreadMenuSheet';
import { ThreadScreen } from '../../thread/ThreadScreen';
import { DmBanner } from './DmBanner';
import { type DmSurroundings, dmConversation } from './dmConversation';
import { useMuteControl } from './muteControls';
import { PresenceSubtitle } from './PresenceSubtitle';

/** The button that opens the friend's secret chat. */
interface SecretEntry {
  readonly started: boolean;
  readonly onOpen: () => void;
}

export interface DmScreenProps extends DmSurroundings {
  readonly onBack: () => void;
  readonly onOpenProfile: (profile: ProfileTarget) => void;
  readonly presenceLive: boolean;
  /** Absent if secret chats can't be used on this device. */
  readonly secret?: SecretEntry;
}

export const DmScreen = (props: DmScreenProps) => <OpenDm key={props.friend.userId} {...props} />;

function OpenDm(props: DmScreenProps) {
  const { friend, gateway, onBack, onCall, onOpenProfile, callBusy = false, presenceLive, secret } = props;
  const { userId, displayName: name, avatarAccent, avatarUrl, status } = friend;
  const given = useGiven(props);
  const [conversation] = useState(() => dmConversation(given));
  const mute = useMuteControl({ gateway, convoId: userId, title: name });
  const waiting = useConnectionWait();
  const call = onCall && (() => onCall(friend));
  return (
    <>
      <ThreadScreen
        conversation={conversation}
        onBack={onBack}
        leading={
          <Avatar
            size={32}
            name={name}
            userId={userId}
            accent={avatarAccent}
            avatarUrl={avatarUrl}
            status={presenceLive ? status : undefined}
          />
        }
        subtitle={waiting ? <ConnectionWaitLine /> : <PresenceSubtitle friend={friend} live={presenceLive} />}
        onPressTitle={() => onOpenProfile(profileTargetOf(friend))}
        isMuted={mute.muted}
        menuRows={secret ? [mute.menuRow, secretRow(secret)] : [mute.menuRow]}
        headerAction={
          call && (
            <IconButton
              name="phone"
              variant="plain"
              disabled={callBusy}
              accessibilityLabel={`Call ${name}`}
              onPress={call}
            />
          )
        }
        banner={<DmBanner gateway={gateway} friend={friend} callBusy={callBusy} onCallBack={call} />}
      />
      {mute.sheet}
    </>
  );
}

const secretRow = ({ started, onOpen }: SecretEntry): ThreadMenuRow => ({
  key: 'secret',
  icon: 'lock',
  label: started ? 'Open the secret chat' : 'Start a secret chat',
  testID: 'dm-secret-chat',
  onPress: onOpen,
});
