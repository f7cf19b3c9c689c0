import type { Frame } from '../../../gateway/contracts';
import { createGatewaySyncs } from '../../../gateway/gatewaySyncs';
import { createGatewayChannel } from '../../../gateway/line/channel';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { joinAreas } from '../../../phone/subsystems';
import { batch } from '../../../state/signal';
import { createStore, patch } from '../../../state/store';

const SPREAD = ['friends', 'calls', 'dms', 'groups', 'communities', 'conversations'] as const;

interface Connection {
  readonly presenceLive: boolean;
  readonly isLive: boolean;
}

/** The gateway of a signed-in account, with the real synchronisers; the test plays the server. */
export function createAccount(selfId = 'me') {
  const channel = createGatewayChannel();
  const sent: Frame[] = [];
  const connection = createStore<Connection>({ presenceLive: true, isLive: true });
  channel.selfIdRef.current = selfId;
  channel.gwRef.current = {
    get isLive() {
      return connection.get().isLive;
    },
    awaitLive: async () => connection.get().isLive,
    send: (frame) => sent.push(frame) > 0,
  };
  const hub = joinAreas(createGatewaySyncs(channel));
  const { apis } = hub;
  const own = {
    subscribe(listener: () => void) {
      const ends = [hub.subscribe(listener), connection.subscribe(listener)];
      return () => {
        for (const end of ends) end();
      };
    },
  };
  const gateway = new Proxy(own, {
    get(_target, name) {
      const areas: readonly object[] = [own, connection.get(), ...SPREAD.map((area) => apis[area]), apis];
      return Reflect.get(areas.find((area) => name in area) ?? {}, name);
    },
  }) as unknown as MobileGateway;
  return {
    gateway,
    /** What went to the server. */
    sent,
    connection: { set: (fields: Partial<Connection>) => patch(connection, fields) },
    server: (...frames: readonly Frame[]) =>
      batch(() => {
        for (const frame of frames) hub.offer(frame);
      }),
  };
}
