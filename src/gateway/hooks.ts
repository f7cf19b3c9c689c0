import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { systemClock } from '../platform/clock';
import { openSocket } from '../platform/socket';
import type { GatewayChannel } from './contracts';
import { createGatewaySyncs, type GatewaySyncOptions, type GatewaySyncs } from './hub';
import { createGatewayChannel } from './line/channel';
import { type ConnectionInputs, createGatewayConnection, type GatewayConnection } from './line/connection';

export function useGatewayChannel(): GatewayChannel {
  return useState(createGatewayChannel)[0];
}

/** The one set of synchronisers of the root screen. It stays the same object: screens read it by `useSynced`. */
export function useGatewaySyncs(channel: GatewayChannel, options: GatewaySyncOptions): GatewaySyncs {
  const [{ held, syncs }] = useState(() => {
    const held = { ...options };
    return { held, syncs: createGatewaySyncs(channel, held) };
  });
  useEffect(() => {
    Object.assign(held, options);
  });
  const mounted = useRef(false);
  useEffect(() => {
    mounted.current = true;
    return () => {
      mounted.current = false;
      // React may take an effect back only to run it again at once.
      systemClock.post(() => {
        if (!mounted.current) syncs.dispose();
      });
    };
  }, [syncs]);
  return syncs;
}

/** What a screen shows of the account; it draws again only when that very value changes. */
export function useSynced<T>(syncs: GatewaySyncs, select: (syncs: GatewaySyncs) => T): T {
  return useSyncExternalStore(syncs.subscribe, () => select(syncs));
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
