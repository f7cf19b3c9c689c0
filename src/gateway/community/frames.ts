import type { BotCommand, BotCommandOption } from '../../vocabulary/chat/botCommands';
import type {
  Channel,
  Community,
  CommunityBot,
  CommunityEvent,
  CommunityMember,
  CommunityRole,
  EventRepeat,
  InvitePreview,
} from '../../vocabulary/community/communities';
import type { ChannelOverride, MyPerms, PermMask } from '../../vocabulary/community/permissions';
import type { CommandRecent } from '../chats/commandSync';
import { channelMessage } from '../chats/frames';
import { memberFields } from '../people/frames';
import {
  anyFields,
  anything,
  byId,
  day,
  either,
  fields,
  flag,
  line,
  list,
  maybe,
  number,
  oneOf,
  or,
  record,
  text,
  time,
  truth,
  zone,
} from '../readers';

/** A community as frames carry it: the rights of its channels stand in a plain object. */
export type FramedCommunity = Omit<Community, 'myPerms'> & {
  readonly myPerms: Omit<MyPerms, 'channels'> & { readonly channels?: Readonly<Record<string, PermMask>> };
};

export const communityFromFrame = (framed: FramedCommunity): Community => ({
  ...framed,
  myPerms: { ...framed.myPerms, channels: new Map(Object.entries(framed.myPerms.channels ?? {})) },
});

const channel = record<Channel>({
  id: text,
  name: or(line, ''),
  kind: oneOf(['text', 'voice']),
  position: or(number, 0),
  private: maybe(truth),
  aiPosts: maybe(truth),
  topic: maybe(text),
  roomId: maybe(text),
  unread: maybe(number),
  mentionUnread: maybe(number),
});

const role = record<CommunityRole>({
  id: text,
  name: or(line, ''),
  color: maybe(text),
  rank: or(number, 0),
  permissions: or(number, 0),
  managed: maybe(truth),
});

const member = record<CommunityMember>({
  ...memberFields,
  roleIds: or(list(text), []),
  position: maybe(fields({ title: maybe(text), department: maybe(text), managerId: maybe(text) })),
});

const command = record<BotCommand>({
  name: text,
  description: or(text, ''),
  options: maybe(
    list(
      record<BotCommandOption>({
        name: text,
        description: or(text, ''),
        type: text,
        required: flag,
        min: maybe(number),
        max: maybe(number),
        choices: maybe(list(fields({ name: text, value: either(text, number) }))),
      }),
    ),
  ),
});

const installedBot = record<CommunityBot>({
  botId: text,
  name: or(line, ''),
  avatarUrl: maybe(text),
  avatarAccent: maybe(text),
  online: maybe(truth),
  permissions: or(number, 0),
  channelIds: maybe(list(text)),
  scoped: maybe(truth),
  commands: maybe(list(command)),
  commandChannelIds: maybe(list(text)),
});

const NO_RIGHTS = { community: 0 };

const community = record<FramedCommunity>({
  id: text,
  name: or(line, ''),
  kind: maybe(text),
  ownerId: or(text, ''),
  channels: or(list(channel), []),
  roles: or(list(role), []),
  myPerms: or(
    record<FramedCommunity['myPerms']>({
      community: or(number, 0),
      authority: maybe(number),
      channels: maybe(byId(number)),
    }),
    NO_RIGHTS,
  ),
  bots: maybe(list(installedBot)),
  iconUrl: maybe(text),
  iconAccent: maybe(text),
  channelRetentionDays: maybe(number),
  scheduleHorizonDays: maybe(number),
  workLimit: maybe(anything),
  workLocationsOff: maybe(truth),
  createdAt: maybe(time),
  leaveCarry: maybe(anything),
});

const override = record<ChannelOverride>({ roleId: text, allow: or(number, 0), deny: or(number, 0) });

const invitePreview = record<InvitePreview>({
  code: text,
  valid: flag,
  communityId: maybe(text),
  name: maybe(line),
  iconAccent: maybe(text),
  iconUrl: maybe(text),
  memberCount: maybe(number),
  reason: maybe(text),
  lockedUntil: maybe(time),
});

const event = record<CommunityEvent>({
  id: text,
  communityId: or(text, ''),
  title: or(line, ''),
  description: or(text, ''),
  startsAt: time,
  endsAt: time,
  allDay: maybe(truth),
  startDay: maybe(day),
  endDay: maybe(day),
  timezone: maybe(zone),
  live: maybe(truth),
  ringing: maybe(truth),
  visibility: maybe(text),
  recurrence: maybe(text),
  repeat: maybe(
    record<EventRepeat>({
      freq: oneOf(['weekly', 'every-n-weeks']),
      daysOfWeek: number,
      intervalWeeks: maybe(number),
      startMinute: number,
      durationSec: number,
      zone: text,
    }),
  ),
  seriesId: maybe(text),
  detached: maybe(truth),
  attendees: maybe(list(fields({ userId: text, rsvp: oneOf(['yes', 'maybe', 'no']) }))),
});

const ofCommunity = { communityId: text };
const ofEvent = { ...ofCommunity, eventId: text };
const overrides = list(override);

export const communityFrames = {
  'community-list': fields({ communities: list(community) }),
  'community-upsert': fields({ community }),
  'community-removed': fields(ofCommunity),
  'community-role-upsert': fields({ ...ofCommunity, role }),
  'community-role-removed': fields({ ...ofCommunity, roleId: text }),
  'community-bot-status': fields({ ...ofCommunity, botId: text, online: flag }),
  'community-roster': fields({ ...ofCommunity, members: list(member) }),
  'community-member-delta': fields({
    ...ofCommunity,
    added: or(list(member), []),
    removedIds: or(list(text), []),
  }),
  'voice-state': fields({ channelId: text, participantIds: list(text) }),
  'channel-overrides': fields({ channelId: text, overrides }),
  'community-overrides': fields({ ...ofCommunity, channels: list(fields({ channelId: text, overrides })) }),
  'community-invites': fields({ ...ofCommunity, invites: list(anyFields) }),
  'community-bans': fields({ ...ofCommunity, bans: list(anyFields) }),
  'community-invite-info': invitePreview,
  'community-audit': fields({
    ...ofCommunity,
    entries: list(fields({ id: text, ts: time })),
    more: flag,
    action: maybe(text),
    beforeId: maybe(text),
  }),
  'community-error': fields({ error: or(text, ''), for: maybe(text), ref: maybe(text) }),

  'community-events': fields({ ...ofCommunity, events: list(event) }),
  'my-events-done': fields({ skipped: or(list(text), []), reqId: maybe(text) }),
  'community-event-upsert': fields({ ...ofCommunity, event }),
  'community-event-removed': fields(ofEvent),
  'community-event-room': fields({ ...ofEvent, roomId: text }),
  'community-event-reminder': fields({ kind: or(text, ''), event }),

  'bot-peek': fields({ botId: text, bot: anyFields }),
  'bot-list': fields({ bots: list(fields({ id: text })) }),
  'bot-upsert': fields({ bot: fields({ id: text }) }),
  'bot-removed': fields({ botId: text }),
  'command-recents': fields({
    channelId: text,
    recents: list(record<CommandRecent>({ botId: text, command: text, lastUsedAt: or(time, 0) })),
  }),
  'command-invoke-result': fields({
    nonce: text,
    interactionId: maybe(text),
    error: maybe(text),
    detail: maybe(text),
  }),
  'command-timeout': fields({ interactionId: text, channelId: text, command: or(text, '') }),
  'command-private-reply': fields({ message: channelMessage }),
};
