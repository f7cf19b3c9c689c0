import type { GatewayConnection } from '../gateway/line/connection';
import type { GatewayBase } from '../gateway/subsystem';
import type { AreaApis } from './areas';

type FriendApi = AreaApis['friends'];
type CallApi = AreaApis['calls'];
type DmApi = AreaApis['dms'];
type GroupApi = AreaApis['groups'];
type CommunityApi = AreaApis['communities'];
type ConversationApi = AreaApis['conversations'];
type NamedApis = Pick<AreaApis, 'sessions' | 'ai' | 'search' | 'commands' | 'longText' | 'events' | 'time'>;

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
    Pick<GatewayBase, 'awaitLive'>,
    Omit<GatewayConnection, 'verifyLiveness'> {
  /** Rises with each sign-in and sign-out that the person asks for: what belongs to one account ends with it. */
  readonly authEpoch: number;
  /** Tells of changes in the synchronisers, once a frame. */
  subscribe(listener: () => void): () => void;
  /** True when the server heard at once. */
  registerPushToken(token: string, deviceId?: string, notifKey?: string): boolean;
  unregisterPushToken(token: string): boolean;
}
