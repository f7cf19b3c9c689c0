import { now, type Open } from './sentFrames';

/** What the connection itself says. */
export const connectionSends = {
  ping: now(),
  hello: now<Open>(),
  'session-token-ack': now(),
  'turn-request': now(),
};
