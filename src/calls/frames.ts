import { requestEntry } from '../gateway/frames/people';
import { fields, list, maybe, number, oneOf, or, record, text } from '../gateway/frames/readers';
import type { CallEvent } from '../vocabulary/callRows';
import type { CallbackRequest } from './callInvites';
import type { CallKind } from './callLog';

const kind = or(oneOf<CallKind>(['voice', 'video']), 'voice');

export const callEvent = record<CallEvent>({
  id: text,
  ts: number,
  callerId: text,
  calleeId: text,
  outcome: oneOf(['answered', 'missed', 'declined']),
  kind,
  durationSec: or(number, 0),
});

const ofRoom = { roomId: text };

export const callFrames = {
  'call-invite-in': fields({ from: requestEntry, ...ofRoom, kind, callTag: maybe(text) }),
  'call-invite-reach': fields({ toUserId: text, ...ofRoom, reach: text }),
  'call-cancelled': fields({ fromUserId: text, ...ofRoom }),
  'call-declined': fields({ byUserId: text, ...ofRoom }),
  'call-no-answer': fields({ toUserId: text, ...ofRoom }),
  'call-taken': fields(ofRoom),
  'call-promoted': fields({ groupId: text, ...ofRoom }),
  'call-event': fields({ event: callEvent }),
  'dm-call-state': fields({ withUserId: text, ...ofRoom, participantIds: list(text) }),
  'callback-requests': fields({
    requests: list(record<CallbackRequest>({ fromUserId: text, at: or(number, 0) })),
    fresh: or(list(text), []),
  }),
  'callback-request-sent': fields({ toUserId: text }),
};
