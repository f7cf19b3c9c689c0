import type { Clock } from '../../platform/clock';
import { aiSends } from '../ai/sends';
import { dmSends, groupSends } from '../chats/sends';
import { communitySends, eventSends } from '../community/sends';
import type { Frame, GatewayChannel } from '../contracts';
import { Outbox } from '../line/outbox';
import { SentFrames } from '../line/sentFrames';
import { createPendingChanges } from '../pendingChanges';
import { friendSends } from '../people/sends';

/** A connection that takes every frame at once, unless it is `down`, with an outbox like the client's. */
export function createOpenLine(clock: Clock) {
  const sent: Frame[] = [];
  const pendingChanges = createPendingChanges();
  const kept = new Outbox({
    clock,
    pendingChanges,
    sentFrames: new SentFrames(dmSends, groupSends, communitySends, eventSends, aiSends, friendSends),
  });
  const state = { down: false };
  /** The server answers a ping, which confirms every frame sent before it. */
  const hear = () => {
    kept.pinged();
    kept.ponged(0);
  };
  const send = (frame: Frame) => {
    if (state.down) return false;
    sent.push(frame);
    kept.dropReplaced(frame);
    kept.wrote(frame);
    return true;
  };
  const sends: GatewayChannel['sends'] = {
    writtenAt: (nonce) => kept.writtenAt(nonce),
    settle: (nonce) => kept.settle(nonce),
    fail: (nonce, reason) => kept.fail(nonce, reason),
    neverArrived(nonce) {
      kept.neverArrived(nonce);
      kept.flush((frame) => sent.push(frame) > 0);
    },
  };
  return { sent, kept, send, sends, pendingChanges, hear, state };
}
