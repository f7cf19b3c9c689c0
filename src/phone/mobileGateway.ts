import type { GatewaySyncs } from '../gateway/hub';
import type { GatewayConnection } from '../gateway/line/connection';

type FriendApi = GatewaySyncs['friends'];
type CallApi = GatewaySyncs['calls'];
type DmApi = GatewaySyncs['dms'];
type GroupApi = GatewaySyncs['groups'];
type CommunityApi = GatewaySyncs['communities'];
type ConversationApi = GatewaySyncs['conversations'];
type NamedApis = Pick<
  GatewaySyncs,
  | 'direct'
  | 'files'
  | 'sessions'
  | 'ai'
  | 'search'
  | 'commands'
  | 'longText'
  | 'events'
  | 'secret'
  | 'secretDms'
  | 'workLocations'
  | 'awaitLive'
>;

/**
 * What screens read and call of the account. The members of the synchronisers always answer with the value of
 * the moment: a screen that shows one reads it through `useGatewayValue`.
 * The compiler refuses this interface when two of the apis use one name for different things.
 */
export interface MobileGateway
  extends FriendApi,
    CallApi,
    DmApi,
    GroupApi,
    CommunityApi,
    ConversationApi,
    NamedApis,
    Omit<GatewayConnection, 'verifyLiveness'> {
  /** Pictures and files, with their direct transfers. */
  readonly media: GatewaySyncs['media'] & GatewaySyncs['direct'];
  /** Rises with each sign-in and sign-out that the person asks for: what belongs to one account ends with it. */
  readonly authEpoch: number;
  /** Tells of changes in the synchronisers, once a frame. */
  subscribe(listener: () => void): () => void;
  /** True when the server heard at once. */
  registerPushToken(token: string, deviceId?: string, notifKey?: string): boolean;
  unregisterPushToken(token: string): boolean;
}
