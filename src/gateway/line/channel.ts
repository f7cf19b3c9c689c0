import type { Frame, GatewayChannel } from '../contracts';
import { createPendingChanges } from '../pendingChanges';
import { SentFrames } from './sentFrames';

/** Synchronisers always send through this channel; the client behind it changes with each account or server. */
export function createGatewayChannel(): GatewayChannel {
  const gwRef: GatewayChannel['gwRef'] = { current: null };
  const sentFrames = new SentFrames();
  return {
    gwRef,
    sentFrames,
    sender(table) {
      sentFrames.add(table);
      return (frame) => gwRef.current?.send(frame as unknown as Frame) ?? false;
    },
    selfIdRef: { current: null },
    pendingChanges: createPendingChanges(),
    sends: {
      writtenAt: (nonce) => gwRef.current?.sends.writtenAt(nonce),
      settle: (nonce) => gwRef.current?.sends.settle(nonce),
      fail: (nonce, reason) => gwRef.current?.sends.fail(nonce, reason),
      neverArrived: (nonce) => gwRef.current?.sends.neverArrived(nonce),
    },
  };
}
