import { now, type Open } from './sentFrames';

/** The frames that the connection itself sends. */
export const connectionSends = {
  ping: now(),
  hello: now<Open>(),
  'session-token-ack': now(),
  'turn-request': now(),
};
