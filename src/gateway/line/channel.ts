import type { GatewayChannel } from '../contracts';

/** What every synchroniser sends through: it always reaches the client of the moment. */
export function createGatewayChannel(): GatewayChannel {
  const gwRef: GatewayChannel['gwRef'] = { current: null };
  return {
    gwRef,
    selfIdRef: { current: null },
    send: (frame) => gwRef.current?.send(frame) ?? false,
    sends: {
      writtenAt: (nonce) => gwRef.current?.sends.writtenAt(nonce),
      settle: (nonce) => gwRef.current?.sends.settle(nonce),
      fail: (nonce, reason) => gwRef.current?.sends.fail(nonce, reason),
      sendAgain: (nonce) => gwRef.current?.sends.sendAgain(nonce),
    },
  };
}
