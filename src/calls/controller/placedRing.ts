// Handles what the server says about a call that this phone has placed or just accepted, and about calling back.
import type { Gateway } from '../../gateway/gatewaySyncs';
import { patch } from '../../state/store';
import { RING_TIMEOUT_MS } from '../../vocabulary/limits';
import type { RequestEntry } from '../../vocabulary/people/people';
import type { CallInvites, CallInvitesOptions } from '../callInvites';
import { remoteDeclinedCallLog, ringCallLog } from '../callLog';
import type { Ask } from './ask';
import type { CrossedCalls } from './crossedCalls';
import type { RunningCall, RunningCallHosts } from './runningCall';

interface PlacedRingParts extends Pick<RunningCallHosts, 'connection' | 'notices'> {
  readonly call: RunningCall;
  readonly crossed: Pick<CrossedCalls, 'goToTheirs'>;
  readonly invites: Pick<CallInvites, 'api'>;
  readonly friends: Gateway['friends'];
  readonly ask: Ask;
  readonly onMissedCall: (friend: RequestEntry) => void;
}

export function answersToRing(parts: PlacedRingParts) {
  const { call, crossed, invites, connection, notices, ask } = parts;
  const friendOf = (id: string) => parts.friends().find(({ userId }) => userId === id);
  const nameOf = (id: string) => friendOf(id)?.displayName;

  const stillRings = (toUserId: string, roomId: string) =>
    call.log?.direction === 'outgoing' &&
    call.log.withUserId === toUserId &&
    call.log.roomId === roomId &&
    call.log.metAt === null;

  return {
    onCallDeclined(_byUserId, roomId) {
      const record = remoteDeclinedCallLog(call.log, roomId);
      if (!record || crossed.goToTheirs()) return;
      // A phone also declines by itself when its ring runs out.
      if (call.ringOutAge >= RING_TIMEOUT_MS) call.end('No answer.');
      else call.end('Your call was declined.', record);
    },
    onCallNoAnswer(toUserId, roomId) {
      if (stillRings(toUserId, roomId)) call.end('No answer.');
    },
    onCallReach(toUserId, roomId, reach) {
      if (!stillRings(toUserId, roomId)) return;
      if (reach !== 'none') {
        patch(call.store, { ringReach: reach });
        return;
      }
      const text = `${call.state.withFriend?.displayName || 'They'} can't be reached right now`;
      if (connection().features.callbackRequests !== true) {
        call.end(`${text}. Send them a message instead.`);
        return;
      }
      call.leave();
      ask(text, 'Ask them to call you back?', {
        label: 'Ask to call back',
        onClick: () => void invites.api.requestCallback(toUserId),
      });
    },
    onCallOver(roomId) {
      if (call.log?.direction === 'incoming' && call.log.roomId === roomId) call.endWithoutCaller();
    },
    onCallCancelled: (userId, roomId, kind) =>
      void invites.api.sendCallLog(ringCallLog({ from: { userId }, roomId, kind }, 'cancelled')),
    onMissed(fromUserId) {
      const friend = friendOf(fromUserId);
      if (friend) parts.onMissedCall(friend);
    },
    onCallbackRequested(fromUserId) {
      const name = nameOf(fromUserId);
      if (name) notices.showNotice(`${name} wants you to call them back`);
    },
    onCallbackSent: (toUserId) =>
      notices.showNotice(`${nameOf(toUserId) ?? 'They'} will see that you asked them to call back.`),
  } satisfies Partial<CallInvitesOptions>;
}
