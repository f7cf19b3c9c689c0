import { closeThread, openProfile } from '../../../phone/navigation/navigationState';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { usePhone } from '../../../phone/usePhone';
import { lazyCode } from '../../../state/lazyCode';
import { LazyScreen, Opening } from '../../../ui/controls/LazyScreen';
import { refOf } from '../../../vocabulary/chat/places';
import type { Friend } from '../../../vocabulary/people/people';
import { useOverShell } from '../overShell';
import { useCalling } from '../useCalling';

const secretThread = lazyCode(() => import('../../../ui/secret/thread/SecretDmScreen'));

interface SecretViewProps {
  readonly selfUserId: string;
  readonly friend: Friend;
}

/** Stays open while secret chats are off: what is half written must not end up in another composer. */
export function SecretView({ selfUserId, friend }: SecretViewProps) {
  const { gateway, navigation, drafts } = usePhone();
  const { forwarded } = useOverShell();
  const { callBusy, startCall } = useCalling();
  const identity = useGatewayValue(gateway, (g) => g.secretIdentity);
  const messages = useGatewayValue(gateway, (g) => g.secretDms);
  const presenceLive = useGatewayValue(gateway, (g) => g.presenceLive);
  const { userId } = friend;
  return (
    <LazyScreen from={secretThread}>
      {({ SecretDmScreen }) =>
        identity.controller && messages.controller ? (
          <SecretDmScreen
            gateway={gateway}
            friend={friend}
            selfUserId={selfUserId}
            identity={identity}
            messages={messages}
            drafts={drafts}
            onForwardOut={(message) =>
              forwarded.set({
                ...message,
                ref: refOf({ kind: 'dm', id: userId }),
                senderId: userId,
                attachments: [],
                priorDropped: 0,
                plain: true,
              })
            }
            onCall={startCall}
            callBusy={callBusy}
            onBack={() => navigation.go(closeThread)}
            onOpenProfile={(profile) => navigation.go(openProfile(profile))}
            presenceLive={presenceLive}
          />
        ) : (
          <Opening />
        )
      }
    </LazyScreen>
  );
}
