import type { Clock } from '../../platform/clock';
import { aiSends } from '../ai/sends';
import { dmSends, groupSends } from '../chats/sends';
import { communitySends } from '../community/sends';
import type { Frame, GatewayChannel } from '../contracts';
import { Outbox } from '../line/outbox';
import { SentFrames } from '../line/sentFrames';

/** A line that takes every frame at once, unless it is `down`, and keeps the texts as the client does. */
export function createOpenLine(clock: Clock) {
  const sent: Frame[] = [];
  const kept = new Outbox({
    clock,
    sentFrames: new SentFrames(dmSends, groupSends, communitySends, aiSends),
  });
  const state = { down: false };
  const send = (frame: Frame) => {
    if (state.down) return false;
    sent.push(frame);
    kept.wrote(frame);
    return true;
  };
  const sends: GatewayChannel['sends'] = {
    writtenAt: (nonce) => kept.writtenAt(nonce),
    settle: (nonce) => kept.settle(nonce),
    fail: (nonce, reason) => kept.fail(nonce, reason),
    sendAgain(nonce) {
      kept.sendAgain(nonce);
      kept.flush((frame) => sent.push(frame) > 0);
    },
  };
  return { sent, kept, send, sends, state };
}
