import type { Gateway } from '../gateway/gatewaySyncs';
import type { GatewayConnection, GatewayConnectionEngine } from '../gateway/line/connection';
import type { PendingChanges } from '../gateway/pendingChanges';
import { pushSends } from '../gateway/people/sends';
import { subscribeToAll } from '../state/subscribeToAll';
import type { AreaApis, Areas } from './subsystems';

/**
 * What screens read and call of the account: each area under its own name, and the state of the connection. Its members
 * always return their current value; a screen that shows one reads it through `useGatewayValue`.
 */
export interface MobileGateway
  extends AreaApis,
    Pick<Gateway, 'awaitLive' | 'chat'>,
    Omit<GatewayConnection, 'verifyLiveness' | 'networkReturned'> {
  /** Calls the listener when anything here has changed, once a frame. */
  subscribe(listener: () => void): () => void;
  /** The person's changes that the server hasn't confirmed yet; screens show them in place of the server's values. */
  readonly pendingChanges: PendingChanges['of'];
  /** Returns true when the frame could be sent at once. */
  registerPushToken(token: string, deviceId?: string, notifKey?: string): boolean;
  unregisterPushToken(token: string): boolean;
}

interface MobileGatewayParts extends Pick<Gateway, 'awaitLive' | 'chat' | 'sender' | 'pendingChanges'> {
  readonly areas: Areas;
  readonly connection: Pick<GatewayConnectionEngine, 'get' | 'subscribe'>;
}

export function createMobileGateway(parts: MobileGatewayParts): MobileGateway {
  const { areas, connection, awaitLive, chat, pendingChanges } = parts;
  const send = parts.sender(pushSends);
  const { apis } = areas;
  const fixed: Partial<MobileGateway> = {
    awaitLive,
    chat,
    subscribe: subscribeToAll(areas, connection, pendingChanges),
    pendingChanges: pendingChanges.of,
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
