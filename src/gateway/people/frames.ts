import type {
  ConversationSummary,
  CustomStatus,
  DeviceSession,
  Friend,
  Group,
  GroupMember,
  MuteEntry,
  PresenceStatus,
  RequestEntry,
  SelfUser,
  UserProfile,
} from '../../vocabulary/people/people';
import { STATUS_LABEL } from '../../vocabulary/people/presence';
import {
  fields,
  flag,
  line,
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

const presence: Reader<PresenceStatus> = oneOf(Object.keys(STATUS_LABEL) as PresenceStatus[]);

const customStatus = record<CustomStatus>({
  emoji: maybe(text),
  text: or(text, ''),
  expiresAt: orNull(time),
});

const presenceFields = {
  status: or(presence, 'offline'),
  lastSeen: orNull(time),
  customStatus: orNull(customStatus),
};

const entryFields = {
  userId: text,
  username: or(text, ''),
  displayName: or(line, ''),
  avatarUrl: maybe(text),
  avatarAccent: maybe(text),
};

export const requestEntry = record<RequestEntry>(entryFields);

const friend = record<Friend>({ ...entryFields, ...presenceFields, mobile: flag });

const userProfile = record<UserProfile>({
  ...entryFields,
  ...presenceFields,
  // Not everybody may see it.
  status: maybe(presence),
  mobile: maybe(truth),
  bio: maybe(text),
  createdAt: maybe(time),
  mutualCount: maybe(number),
  mutuals: maybe(list(fields({ userId: text, displayName: or(line, '') }))),
  formerHandles: maybe(list(fields({ handle: text, until: time }))),
});

export const selfUser = record<SelfUser>({
  id: text,
  username: or(text, ''),
  displayName: or(line, ''),
  avatarUrl: maybe(text),
  avatarAccent: maybe(text),
  bio: maybe(text),
  customStatus: orNull(customStatus),
  busyUntil: maybe(time),
  notificationsPaused: maybe(truth),
  readReceipts: maybe(truth),
  shareLastSeen: maybe(truth),
  aiAllowAll: maybe(truth),
  lastIdentityChangeAt: orNull(time),
});

const conversationSummary = record<ConversationSummary>({
  kind: oneOf(['dm', 'group']),
  id: text,
  unread: or(number, 0),
  mentionUnread: or(number, 0),
  lastActivityTs: or(time, 0),
  lastMessage: maybe(fields({ body: or(text, ''), kind: maybe(text), fromUserId: or(text, '') })),
});

const muteEntry = record<MuteEntry>({ convoId: text, mutedUntil: number });

const deviceSession = record<DeviceSession>({
  id: text,
  label: or(text, ''),
  platform: or(text, ''),
  current: flag,
  online: flag,
  lastUsed: or(time, 0),
  createdAt: or(time, 0),
  mediaKeysAt: maybe(time),
});

export const memberFields = {
  userId: text,
  displayName: or(line, ''),
  discriminator: or(text, ''),
  avatarUrl: maybe(text),
  avatarAccent: maybe(text),
  ...presenceFields,
};

const group = record<Group>({
  id: text,
  name: or(line, ''),
  ownerId: or(text, ''),
  members: or(list(record<GroupMember>(memberFields)), []),
  aiPosts: maybe(truth),
  roomId: maybe(text),
});

const entries = or(list(requestEntry), []);

/** All that the server knows of the secret threads, by friend: when somebody last wrote, and how much is unread. */
export const secretThreads = list(fields({ id: text, lastActivityTs: number, unread: or(number, 0) }));

export const peopleFrames = {
  'friend-list': fields({ friends: list(friend), incoming: entries, outgoing: entries, blocked: entries }),
  'profile-data': fields({ profile: userProfile }),
  presence: fields({ userId: text, ...presenceFields, mobile: flag }),
  'friend-request-in': fields({ from: requestEntry }),
  'friend-error': fields({ error: text }),
  sessions: fields({ sessions: list(deviceSession) }),
  'conversation-list': fields({
    conversations: list(conversationSummary),
    mutes: maybe(list(muteEntry)),
    secretThreads: maybe(secretThreads),
  }),
  'conversation-muted': muteEntry,
  'group-list': fields({ groups: list(group) }),
  'group-upsert': fields({ group }),
  'group-removed': fields({ groupId: text }),
  'group-call-state': fields({ groupId: text, participantIds: list(text) }),
  'group-error': fields({ error: text }),
  'ai-status': fields({ presence, tokenName: or(text, '') }),
};
