import type { GatewayChannel } from '../gateway/contracts';
import type { GatewayConnection, GatewayConnectionEngine } from '../gateway/line/connection';
import type { GatewayBase } from '../gateway/subsystem';
import { subscribeToAll } from '../state/subscribeToAll';
import type { AreaApis, Areas } from './subsystems';

/** The areas whose members stand in the gateway itself. Every other area stands under its own name. */
const FLAT = ['friends', 'calls', 'dms', 'groups', 'communities', 'conversations'] as const;
type Flat = (typeof FLAT)[number];

type FriendApi = AreaApis['friends'];
type CallApi = AreaApis['calls'];
type DmApi = AreaApis['dms'];
type GroupApi = AreaApis['groups'];
type CommunityApi = AreaApis['communities'];
type ConversationApi = AreaApis['conversations'];

/**
 * What screens read and call of the account. Its members always answer with the value of the moment: a screen
 * that shows one reads it through `useGatewayValue`.
 * The compiler refuses this interface when two of the apis use one name for different things.
 */
export interface MobileGateway
  extends FriendApi,
    CallApi,
    DmApi,
    GroupApi,
    CommunityApi,
    ConversationApi,
    Omit<AreaApis, Flat>,
    Pick<GatewayBase, 'awaitLive'>,
    Omit<GatewayConnection, 'verifyLiveness'> {
  /** Tells of changes in any of it, once a frame. */
  subscribe(listener: () => void): () => void;
  /** True when the server heard at once. */
  registerPushToken(token: string, deviceId?: string, notifKey?: string): boolean;
  unregisterPushToken(token: string): boolean;
}

interface MobileGatewayParts extends Pick<GatewayBase, 'awaitLive'>, Pick<GatewayChannel, 'send'> {
  readonly areas: Areas;
  readonly connection: Pick<GatewayConnectionEngine, 'get' | 'subscribe'>;
}

export function createMobileGateway(parts: MobileGatewayParts): MobileGateway {
  const { areas, connection, awaitLive, send } = parts;
  const { apis } = areas;
  const fixed: Partial<MobileGateway> = {
    awaitLive,
    subscribe: subscribeToAll(areas, connection),
    registerPushToken: (token, deviceId, notifKey) =>
      send({ type: 'push-register', token, platform: 'android', deviceId, notifKey }),
    unregisterPushToken: (token) => send({ type: 'push-unregister', token }),
  };
  const live: PropertyDescriptorMap = {};
  const show = <T extends object>(area: () => T) => {
    for (const name of Object.keys(area())) {
      live[name] = { enumerable: true, get: () => area()[name as keyof T] };
    }
  };
  show(() => apis);
  show(connection.get);
  for (const name of FLAT) show(() => apis[name]);
  return Object.defineProperties(fixed, live) as MobileGateway;
}
