import type { CallEvent } from '../../vocabulary/callRows';
import { DICE_KIND_LABEL, type DiceKind } from '../../vocabulary/chat/dice';
import type {
  ChatMessage,
  CommandInteraction,
  ForwardRecord,
  Mention,
  Reaction,
  ReplyRecord,
} from '../../vocabulary/chat/messages';
import type { ConversationRef } from '../../vocabulary/chat/places';
import type { Attachment } from '../../vocabulary/files/media';
import type { RetentionPick } from '../../vocabulary/files/retention';
import type { TransferMode, TransferPhase, TransferRecord } from '../../vocabulary/files/transfers';
import {
  anyFields,
  anything,
  either,
  fields,
  flag,
  line,
  list,
  maybe,
  number,
  oneOf,
  or,
  type Read,
  type Reader,
  record,
  text,
  time,
  truth,
} from '../readers';
import type { FoundMessage } from './searchSync';

const bot = maybe(oneOf(['bot']));

const mention = record<Mention>({ userId: text, name: or(text, ''), kind: bot });

export const attachment = record<Attachment>({
  mediaId: text,
  kind: text,
  mime: or(text, ''),
  name: or(text, ''),
  bytes: or(number, 0),
  sha256: or(text, ''),
  w: maybe(number),
  h: maybe(number),
  durationMs: maybe(number),
  blurhash: maybe(text),
  // Unknown values of a newer server pass: such an attachment is left out when its message is forwarded.
  retention: maybe(text as Reader<RetentionPick>),
});

const messageFields = {
  id: text,
  ts: time,
  fromUserId: text,
  fromKind: bot,
  body: or(text, ''),
  clientNonce: maybe(text),
  toUserId: maybe(text),
  groupId: maybe(text),
  communityId: maybe(text),
  channelId: maybe(text),
  kind: maybe(text),
  editedAt: maybe(time),
  fullLen: maybe(number),
  mentions: maybe(list(mention)),
  reactions: maybe(list(record<Reaction>({ emoji: text, userId: text }))),
  pinnedAt: maybe(time),
  pinnedBy: maybe(text),
  replyTo: maybe(
    record<ReplyRecord>({
      id: text,
      fromUserId: maybe(text),
      fromKind: bot,
      body: maybe(text),
      deleted: maybe(truth),
    }),
  ),
  forwardedFrom: maybe(
    record<ForwardRecord>({
      authorName: or(line, ''),
      authorHandle: maybe(text),
      authorKind: bot,
      sourceKind: or(text, ''),
      sourceName: maybe(line),
      droppedAttachments: maybe(number),
    }),
  ),
  attachments: maybe(list(attachment)),
  deliveredAt: maybe(time),
  ai: maybe(fields({ tokenName: or(text, '') })),
  dice: maybe(fields({ kind: oneOf(Object.keys(DICE_KIND_LABEL) as DiceKind[]), value: number })),
  interaction: maybe(
    record<CommandInteraction>({
      userId: text,
      command: text,
      options: maybe(list(fields({ name: text, value: either(text, either(number, truth)) }))),
    }),
  ),
  envelope: maybe(anything),
};

const message = record<Omit<ChatMessage, 'leaving'>>(messageFields);
// A live message has to name its conversation; for those on a page of history, the frame does.
const directMessage = fields({ ...messageFields, toUserId: text });
const groupMessage = fields({ ...messageFields, groupId: text });
export const channelMessage = fields({ ...messageFields, communityId: text, channelId: text });

const ofMessage = { messageId: text };
/** `mediaIds`: the files that are deleted with the message. The media subsystem handles them. */
const deleted = { ...ofMessage, mediaIds: maybe(list(text)) };

const page = {
  messages: list(message),
  hasMore: maybe(truth),
  hasMoreNewer: maybe(truth),
  before: maybe(number),
  aroundId: maybe(text),
  reads: maybe(list(fields({ userId: text, upToTs: number }))),
};
const edited = {
  ...ofMessage,
  body: text,
  editedAt: time,
  fromUserId: maybe(text),
  fullLen: maybe(number),
  mentions: maybe(list(mention)),
  mentionsAdded: maybe(list(mention)),
  mentionUnread: maybe(number),
};
/** An edit in a secret thread: the new text is encrypted, and only the secret threads handle it. */
const sealedEdit = fields({ ...ofMessage, editedAt: time, envelope: anyFields });
const reaction = { ...ofMessage, userId: text, emoji: text, add: flag };
const pinned = { ...ofMessage, userId: maybe(text), pinned: flag, pinnedAt: maybe(time) };
const readElsewhere = {
  kind: text,
  id: text,
  communityId: maybe(text),
  upToTs: or(number, 0),
  unread: maybe(number),
  mentionUnread: maybe(number),
};
const rejected = { clientNonce: text, reason: or(text, '') };
const typing = { fromUserId: text, fromKind: maybe(text), isTyping: flag };
const receipt = { userId: text, upToTs: number };

export type HistoryFrame = Read<typeof page>;
export type EditedFrame = Read<typeof edited>;
export type ReactionFrame = Read<typeof reaction>;
export type PinnedFrame = Read<typeof pinned>;

const inGroup = { groupId: text };
const inChannel = { channelId: text };
const withFriend = { withUserId: text };
/** Frames about a direct message may leave out its conversation. */
const inDm = { withUserId: maybe(text) };

export const callKind = or(oneOf<CallEvent['kind']>(['voice', 'video']), 'voice');

export const callEvent = record<CallEvent>({
  id: text,
  ts: time,
  callerId: text,
  calleeId: text,
  outcome: or(oneOf<CallEvent['outcome']>(['answered', 'missed', 'declined']), 'declined'),
  kind: callKind,
  durationSec: or(number, 0),
});

/** A file sent from one friend to the other outside the messages. */
export const transferRecord = record<TransferRecord>({
  transferId: text,
  fromUserId: text,
  toUserId: text,
  name: or(text, ''),
  size: or(number, 0),
  mime: or(text, ''),
  mode: or(oneOf<TransferMode>(['relay', 'p2p']), 'relay'),
  // Unknown phases of a newer server pass; the transfer's row then shows no status.
  state: text as Reader<TransferPhase>,
  ts: time,
});

export const messageFrames = {
  dm: fields({ message: directMessage }),
  'dm-history': fields({
    ...withFriend,
    ...page,
    readUpTo: maybe(number),
    readAt: maybe(time),
    callEvents: maybe(list(callEvent)),
    fileTransfers: maybe(list(transferRecord)),
  }),
  'dm-edited': either(fields({ ...inDm, ...edited }), sealedEdit as Reader<never>),
  'dm-deleted': fields({ ...inDm, ...deleted, fromUserId: maybe(text), purge: maybe(truth) }),
  'dm-reaction': fields({ ...inDm, ...reaction }),
  'dm-pinned': fields({ ...inDm, ...pinned }),
  'dm-pins': fields({ ...withFriend, messages: list(message) }),
  'dm-typing': fields(typing),
  'dm-rejected': fields(rejected),
  'dm-receipt': fields({ byUserId: text, state: text, upToTs: number, readAt: maybe(time) }),

  'group-message': fields({ message: groupMessage }),
  'group-history': fields({ ...inGroup, ...page }),
  'group-edited': fields({ ...inGroup, ...edited }),
  'group-deleted': fields({ ...inGroup, ...deleted }),
  'group-reaction': fields({ ...inGroup, ...reaction }),
  'group-pinned': fields({ ...inGroup, ...pinned }),
  'group-pins': fields({ ...inGroup, messages: list(message) }),
  'group-typing': fields({ ...inGroup, ...typing }),
  'group-rejected': fields(rejected),
  'group-receipt': fields({ ...inGroup, ...receipt }),

  'channel-message': fields({ message: channelMessage }),
  'channel-history': fields({ ...inChannel, ...page }),
  'channel-edited': fields({ ...inChannel, ...edited }),
  'channel-deleted': fields({ ...inChannel, ...deleted }),
  'channel-reaction': fields({ ...inChannel, ...reaction }),
  'channel-pinned': fields({ ...inChannel, ...pinned }),
  'channel-pins': fields({ ...inChannel, messages: list(message) }),
  'channel-typing': fields({ ...inChannel, ...typing }),
  'channel-rejected': fields(rejected),
  'channel-receipt': fields({ ...inChannel, ...receipt }),
  'channel-pruned': fields({
    ...inChannel,
    before: number,
    unread: maybe(number),
    mentionUnread: maybe(number),
  }),

  'read-elsewhere': fields(readElsewhere),
  'message-full': fields({ ...ofMessage, editedAt: maybe(time), body: text }),
  'message-full-unavailable': fields({ ...ofMessage, reason: text, retryAfterMs: maybe(number) }),
  'message-edit-rejected': fields({ ...ofMessage, reason: or(text, '') }),
  'message-search-result': fields({
    query: text,
    hits: list(
      record<FoundMessage>({
        conv: text as Reader<ConversationRef>,
        communityId: maybe(text),
        messageId: text,
        fromId: text,
        fromKind: bot,
        body: or(text, ''),
        ts: time,
      }),
    ),
    truncated: flag,
  }),
};
