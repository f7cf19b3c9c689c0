import { callEvent, callKind as kind } from '../gateway/chats/frames';
import { requestEntry } from '../gateway/people/frames';
import { fields, list, maybe, number, or, record, text } from '../gateway/readers';
import type { CallbackRequest } from './callInvites';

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
  'dm-call-state': fields({ withUserId: text, roomId: or(text, ''), participantIds: list(text) }),
  'callback-requests': fields({
    requests: list(record<CallbackRequest>({ fromUserId: text, at: or(number, 0) })),
    fresh: or(list(text), []),
  }),
  'callback-request-sent': fields({ toUserId: text }),
};
