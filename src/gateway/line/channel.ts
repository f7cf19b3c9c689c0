import type { GatewayChannel } from '../contracts';

/** What every synchroniser sends through: it always reaches the client of the moment. */
export function createGatewayChannel(): GatewayChannel {
  const gwRef: GatewayChannel['gwRef'] = { current: null };
  return {
    gwRef,
    selfIdRef: { current: null },
    send: (frame) => gwRef.current?.send(frame) ?? false,
  };
}
