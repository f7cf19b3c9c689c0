import type { Gateway } from '../gateway/gatewaySyncs';
import type { GatewayConnection, GatewayConnectionEngine } from '../gateway/line/connection';
import { pushSends } from '../gateway/people/sends';
import type { Unheard } from '../gateway/unheard';
import { subscribeToAll } from '../state/subscribeToAll';
import type { AreaApis, Areas } from './subsystems';

/**
 * What screens read and call of the account: each area under its own name, and how the connection stands. Its members
 * always answer with the value of the moment: a screen that shows one reads it through `useGatewayValue`.
 */
export interface MobileGateway
  extends AreaApis,
    Pick<Gateway, 'awaitLive' | 'chat'>,
    Omit<GatewayConnection, 'verifyLiveness' | 'networkReturned'> {
  /** Tells of changes in any of it, once a frame. */
  subscribe(listener: () => void): () => void;
  /** What the person has changed and the server is not known to have: laid over what it says. */
  readonly unheard: Unheard['of'];
  /** True when the server heard at once. */
  registerPushToken(token: string, deviceId?: string, notifKey?: string): boolean;
  unregisterPushToken(token: string): boolean;
}

interface MobileGatewayParts extends Pick<Gateway, 'awaitLive' | 'chat' | 'sender' | 'unheard'> {
  readonly areas: Areas;
  readonly connection: Pick<GatewayConnectionEngine, 'get' | 'subscribe'>;
}

export function createMobileGateway(parts: MobileGatewayParts): MobileGateway {
  const { areas, connection, awaitLive, chat, unheard } = parts;
  const send = parts.sender(pushSends);
  const { apis } = areas;
  const fixed: Partial<MobileGateway> = {
    awaitLive,
    chat,
    subscribe: subscribeToAll(areas, connection, unheard),
    unheard: unheard.of,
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
  return Object.defineProperties(fixed, live) as MobileGateway;
}
