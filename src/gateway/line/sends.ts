import { now, type Open, type SentFrame } from './sentFrames';

/** What the connection itself says. */
export const connectionSends = {
  ping: now(),
  hello: now<Open>(),
  'session-token-ack': now(),
  'turn-request': now(),
} satisfies Record<string, SentFrame>;
