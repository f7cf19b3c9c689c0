import {
  either,
  fields,
  flag,
  list,
  maybe,
  number,
  oneOf,
  or,
  orNull,
  type Reader,
  record,
  text,
  time,
  truth,
} from '../readers';
import type {
  AiActivityEntry,
  AiDraft,
  AiPermission,
  AiReachEntry,
  AiToken,
  ConversationTarget,
  PlaceTarget,
} from './records';

const place: Reader<PlaceTarget> = either(
  fields({ kind: oneOf(['group']), groupId: text }),
  fields({ kind: oneOf(['channel']), communityId: text, channelId: text }),
);
const target: Reader<ConversationTarget> = either(fields({ kind: oneOf(['dm']), userId: text }), place);

const aiToken = record<AiToken>({
  id: text,
  name: or(text, ''),
  createdAt: or(time, 0),
  lastUsedAt: maybe(orNull(time)),
  expiresAt: maybe(orNull(time)),
  caps: maybe(number),
  askFirst: maybe(truth),
  recipients: maybe(orNull(list(text))),
  places: maybe(list(place)),
});

const aiPermission = record<AiPermission>({
  fromUserId: text,
  state: oneOf(['pending', 'allowed', 'off', 'declined']),
  requestedAt: or(time, 0),
  decidedAt: maybe(orNull(time)),
  quiet: flag,
  seePresence: maybe(truth),
  held: maybe(number),
  dropsAt: maybe(time),
});

const aiActivity = record<AiActivityEntry>({
  id: text,
  tokenId: or(text, ''),
  tokenName: or(text, ''),
  kind: text,
  target: or(text, ''),
  count: or(number, 1),
  at: or(time, 0),
});

const aiDraft = record<AiDraft>({ id: text, target, tokenName: or(text, ''), body: or(text, '') });

const aiReach = record<AiReachEntry>({ userId: text, status: text });

export const aiFrames = {
  'ai-token-list': fields({ tokens: list(aiToken) }),
  'ai-token-updated': fields({ tokenId: text, seq: number }),
  'ai-token-created': fields({ token: aiToken, secret: text }),
  'ai-token-error': fields({ error: text }),
  'ai-permissions': fields({ permissions: list(aiPermission) }),
  'ai-activity': fields({ entries: list(aiActivity) }),
  'ai-drafts': fields({ drafts: list(aiDraft) }),
  'ai-draft-result': fields({ draftId: text, outcome: text, message: maybe(text) }),
  'ai-reach': fields({ friends: list(aiReach) }),
  'ai-ask-result': fields({ toUserId: text, outcome: text, message: maybe(text), final: maybe(truth) }),
};
