import { useEffect, useState, useSyncExternalStore } from 'react';
import { systemClock } from '../platform/clock';
import { openSocket } from '../platform/socket';
import { createGatewayChannel } from './channel';
import { type ConnectionInputs, createGatewayConnection, type GatewayConnection } from './connection';
import type { GatewayChannel } from './contracts';

export function useGatewayChannel(): GatewayChannel {
  return useState(createGatewayChannel)[0];
}

export interface GatewayConnectionOptions extends Readonly<ConnectionInputs> {
  readonly channel: GatewayChannel;
  /** Null while there is nothing to connect to. */
  readonly serverUrl: string | null;
  /** Rises with each sign-in and sign-out the person asks for. */
  readonly authEpoch: number;
}

export function useGatewayConnection(options: GatewayConnectionOptions): GatewayConnection {
  const { channel, serverUrl, authEpoch, adapter, syncs, onAuth } = options;
  const [{ inputs, engine }] = useState(() => {
    const inputs: ConnectionInputs = { adapter, syncs, onAuth };
    return { inputs, engine: createGatewayConnection(channel, inputs, { clock: systemClock, openSocket }) };
  });
  // Before the effect that connects, which already reads them.
  useEffect(() => {
    Object.assign(inputs, { adapter, syncs, onAuth });
  }, [inputs, adapter, syncs, onAuth]);
  useEffect(() => engine.connect(serverUrl, authEpoch), [engine, serverUrl, authEpoch]);
  useEffect(() => () => engine.dispose(), [engine]);
  return useSyncExternalStore(engine.subscribe, () => engine.api);
}
