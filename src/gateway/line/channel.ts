import type { Frame, GatewayChannel } from '../contracts';
import { createPendingChanges } from '../pendingChanges';
import { SentFrames } from './sentFrames';

/** Synchronisers always send through this channel; the client behind it changes with each account or server. */
export function createGatewayChannel(): GatewayChannel {
  const sentFrames = new SentFrames();
  const channel: GatewayChannel = {
    selfId: null,
    client: null,
    sentFrames,
    sender(table) {
      sentFrames.add(table);
      return (frame) => channel.client?.send(frame as unknown as Frame) ?? false;
    },
    pendingChanges: createPendingChanges(),
    sends: {
      writtenAt: (nonce) => channel.client?.sends.writtenAt(nonce),
      settle: (nonce) => channel.client?.sends.settle(nonce),
      fail: (nonce, reason) => channel.client?.sends.fail(nonce, reason),
      neverArrived: (nonce) => channel.client?.sends.neverArrived(nonce),
    },
  };
  return channel;
}
