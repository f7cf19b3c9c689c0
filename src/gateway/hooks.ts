import { useEffect, useRef, useState } from 'react';
import { systemClock } from '../platform/clock';
import { openSocket } from '../platform/socket';
import { useStore } from '../state/hooks/useStore';
import type { GatewayChannel } from './contracts';
import type { Hub } from './hub';
import { createGatewayChannel } from './line/channel';
import { type ConnectionInputs, createGatewayConnection, type GatewayConnection } from './line/connection';
import type { Synchronisers } from './subsystem';

export function useGatewayChannel(): GatewayChannel {
  return useState(createGatewayChannel)[0];
}

/** The one hub of the root screen. It stays the same object: screens select from it with `useStore`. */
export function useHub<Syncs extends Synchronisers>(make: () => Hub<Syncs>): Hub<Syncs> {
  const [hub] = useState(make);
  const mounted = useRef(false);
  useEffect(() => {
    mounted.current = true;
    return () => {
      mounted.current = false;
      // React may take an effect back only to run it again at once.
      systemClock.post(() => {
        if (!mounted.current) hub.dispose();
      });
    };
  }, [hub]);
  return hub;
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
  return useStore(engine);
}
