import { channelTag } from '../../src/account/notifications/notificationTags';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { hasPerm, PERM } from '../../src/vocabulary/community/permissions';
import { DAY_MS } from '../../src/vocabulary/dates/calendar';
import { MAX_CHANNEL_NAME_LEN, MAX_CHANNEL_TOPIC_LEN } from '../../src/vocabulary/limits';
import { forgetThread, threadOf, threadsIn } from '../chats/chatRecords';
import { memberReads, registerKind, type ThreadKind, threadFrames } from '../chats/threadFrames';
import { dropBefore, mentions, unreadOf } from '../chats/threads';
import type { Concern } from '../concern';
import { number, text, texts } from '../fields';
import type { Hub } from '../hub';
import { releaseMedia } from '../media/mediaRecords';
import { type Call, enterCall, leaveCall, runningCall } from '../rooms/callRooms';
import { announce, change, NOT_ALLOWED, question, request } from './communityFrames';
import {
  type ChannelRecord,
  type CommunityRecord,
  communitiesIn,
  newChannel,
  rightsOf,
  sees,
  viewersOf,
} from './communityRecords';
import { mayGrant } from './roles';

const MAX_CHANNELS = 100;

/** The channel that a frame names, if this member sees it. */
const channelFor = (community: CommunityRecord, userId: string, frame: Frame): ChannelRecord | undefined =>
  community.channels.find((c) => c.id === text(frame, 'channelId') && sees(community, userId, c));

const GONE = 'That channel is gone.';

const kind: ThreadKind = registerKind({
  prefix: 'channel',
  messageType: 'channel-message',
  deleteType: 'channel-delete-msg',
  refPrefix: 'chan',
  refField: 'channelId',
  locate(me, frame, hub) {
    for (const community of communitiesIn(hub.world).values()) {
      const channel = channelFor(community, me.id, frame);
      if (channel?.kind !== 'text') continue;
      const rights = rightsOf(community, me.id, channel);
      const names = { communityId: community.id, channelId: channel.id };
      const manages = hasPerm(rights, PERM.MANAGE_MESSAGES);
      const thread = threadOf(hub.world, `chan:${channel.id}`);
      return {
        kind,
        thread,
        ref: `chan:${channel.id}`,
        title: `${community.name} / #${channel.name}`,
        audience: viewersOf(community, channel),
        names: () => names,
        tagFor: () => channelTag(community.id, channel.id),
        headline: (message, reader) =>
          mentions(message, reader, thread) ? `#${channel.name} · ${community.name}` : undefined,
        messageFields: names,
        may: {
          post: hasPerm(rights, PERM.POST),
          attach: hasPerm(rights, PERM.POST | PERM.ATTACH_FILES),
          react: hasPerm(rights, PERM.ADD_REACTIONS),
          pin: manages,
          moderate: manages,
        },
      };
    }
    return undefined;
  },
  idsOf: (me, hub) =>
    [...communitiesIn(hub.world).values()].flatMap((community) =>
      community.channels.filter((c) => sees(community, me.id, c)).map((c) => c.id),
    ),
  ...memberReads,
});

const voiceCall = (community: CommunityRecord, channel: ChannelRecord): Call => ({
  key: `community:${community.id}:voice:${channel.id}`,
  roomId: channel.id,
  audience: () => viewersOf(community, channel),
  state: (_reader, participantIds) => ({ type: 'voice-state', channelId: channel.id, participantIds }),
});

/** Deletes messages that are older than the community keeps them. */
function expire(community: CommunityRecord, hub: Hub): void {
  const { channelRetentionDays: days } = community;
  if (!days) return;
  const before = hub.world.now() - days * DAY_MS;
  for (const channel of community.channels) {
    const thread = threadsIn(hub.world).get(`chan:${channel.id}`);
    const dropped = thread ? dropBefore(thread, before) : [];
    if (!thread || !dropped.length) continue;
    releaseMedia(dropped, hub.world);
    hub.push(viewersOf(community, channel), (reader) => ({
      type: 'channel-pruned',
      channelId: channel.id,
      before,
      ...unreadOf(thread, hub.world.accounts.get(reader)!),
    }));
  }
}

const overridesOf = ({ id, overrides }: ChannelRecord) => ({ channelId: id, overrides });

const managed = (act: (community: CommunityRecord, channel: ChannelRecord, frame: Frame, hub: Hub) => void) =>
  change(PERM.MANAGE_CHANNELS, (community, from, frame, hub) => {
    const channel = channelFor(community, from.account.id, frame);
    if (!channel) return GONE;
    act(community, channel, frame, hub);
    announce(community, hub);
    return undefined;
  });

export const channels: Concern = {
  frames: {
    ...threadFrames(kind),
    'channel-create': change(PERM.MANAGE_CHANNELS, (community, _from, frame, hub) => {
      const name = text(frame, 'name').trim().slice(0, MAX_CHANNEL_NAME_LEN);
      const topic = text(frame, 'topic').slice(0, MAX_CHANNEL_TOPIC_LEN);
      if (!name) return 'Give the channel a name.';
      if (community.channels.length >= MAX_CHANNELS)
        return 'This community has as many channels as it can hold.';
      community.channels.push(newChannel(frame.kind === 'voice' ? 'voice' : 'text', name, topic));
      announce(community, hub);
      return undefined;
    }),
    'channel-update': managed((_community, channel, frame) => {
      channel.name = text(frame, 'name').trim().slice(0, MAX_CHANNEL_NAME_LEN) || channel.name;
      if (frame.topic !== undefined) channel.topic = text(frame, 'topic').slice(0, MAX_CHANNEL_TOPIC_LEN);
    }),
    'channel-ai-set': managed((_community, channel, frame) => {
      channel.aiPosts = frame.allow === true;
    }),
    'channel-delete': managed((community, channel, _frame, hub) => {
      community.channels = community.channels.filter((c) => c !== channel);
      forgetThread(hub.world, `chan:${channel.id}`);
    }),
    'channel-reorder': change(PERM.MANAGE_CHANNELS, (community, _from, frame, hub) => {
      const order = texts(frame, 'orderedChannelIds');
      const place = ({ id }: ChannelRecord) => (order.includes(id) ? order.indexOf(id) : order.length);
      community.channels = community.channels.toSorted((a, b) => place(a) - place(b));
      announce(community, hub);
      return undefined;
    }),
    'channel-set-override': change(PERM.MANAGE_ROLES, (community, from, frame, hub) => {
      const channel = channelFor(community, from.account.id, frame);
      const roleId = text(frame, 'roleId');
      const [allow, deny] = [number(frame, 'allow') ?? 0, number(frame, 'deny') ?? 0];
      if (!channel || !community.roles.some((r) => r.id === roleId)) return 'That channel or role is gone.';
      if (!mayGrant(community, from.account.id, allow | deny)) return NOT_ALLOWED;
      const others = channel.overrides.filter((o) => o.roleId !== roleId);
      channel.overrides = allow || deny ? [...others, { roleId, allow, deny }] : others;
      hub.push(viewersOf(community, channel), { type: 'channel-overrides', ...overridesOf(channel) });
      announce(community, hub);
      return undefined;
    }),
    'channel-overrides-req': question(0, (community, from, frame) => {
      const channel = channelFor(community, from.account.id, frame);
      if (channel) from.send({ type: 'channel-overrides', ...overridesOf(channel) });
    }),
    'community-overrides-req': question(0, (community, from) => {
      const seen = community.channels.filter((c) => sees(community, from.account.id, c));
      from.send({
        type: 'community-overrides',
        communityId: community.id,
        channels: seen.map(overridesOf),
      });
    }),
    'voice-join': request(0, (community, from, frame, hub) => {
      const channel = channelFor(community, from.account.id, frame);
      if (channel?.kind !== 'voice') return GONE;
      const call = voiceCall(community, channel);
      const needed = runningCall(call.key, hub) ? PERM.JOIN_CALL : PERM.JOIN_CALL | PERM.START_CALL;
      if (!hasPerm(rightsOf(community, from.account.id, channel), needed)) return NOT_ALLOWED;
      enterCall(from, call, hub);
      return undefined;
    }),
    'voice-leave': (from, frame, hub) =>
      leaveCall(from, hub, `community:${text(frame, 'communityId')}:voice:${text(frame, 'channelId')}`),
  },
  admits(roomId, userId = '', hub) {
    for (const community of communitiesIn(hub.world).values()) {
      const channel = community.channels.find(({ id }) => id === roomId);
      if (channel) return hasPerm(rightsOf(community, userId, channel), PERM.VIEW | PERM.JOIN_CALL);
    }
    return undefined;
  },
  tick(hub) {
    for (const community of communitiesIn(hub.world).values()) expire(community, hub);
  },
};
