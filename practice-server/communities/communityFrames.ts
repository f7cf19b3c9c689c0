import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { Community, CommunityBot, CommunityMember } from '../../src/vocabulary/community/communities';
import { hasPerm, type PermMask } from '../../src/vocabulary/community/permissions';
import { findBot, sleepingBotsIn } from '../chats/botCatalogue';
import { threadsIn } from '../chats/chatRecords';
import { unreadOf } from '../chats/threads';
import type { FrameHandler } from '../concern';
import { text } from '../fields';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import type { Account } from '../people/accounts';
import { memberCard } from '../people/presence';
import { part, type World } from '../world';
import {
  type CommunityRecord,
  communitiesIn,
  isPrivate,
  type MemberRecord,
  rightsOf,
  sees,
  takesCommands,
} from './communityRecords';

export const NOT_ALLOWED = "You don't have the right to do that.";
const MAX_AUDIT_ENTRIES = 500;

export function refuse(to: Client, frame: Frame, error: string, ref = text(frame, 'nonce')): void {
  to.send({ type: 'community-error', error, for: frame.type, ...(ref ? { ref } : {}) });
}

type Question = (community: CommunityRecord, from: Client, frame: Frame, hub: Hub) => void;
/** Returns the text of a refusal, or undefined on success. */
type Request = (community: CommunityRecord, from: Client, frame: Frame, hub: Hub) => string | undefined;

const communityOf = (from: Client, frame: Frame, hub: Hub): CommunityRecord | undefined => {
  const community = communitiesIn(hub.world).get(text(frame, 'communityId'));
  return community?.members.has(from.account.id) ? community : undefined;
};

/** Handles a request to read something. Without the permission it isn't answered. */
export const question =
  (needed: PermMask, answer: Question): FrameHandler =>
  (from, frame, hub) => {
    const community = communityOf(from, frame, hub);
    if (community && hasPerm(rightsOf(community, from.account.id), needed))
      answer(community, from, frame, hub);
  };

/** Handles a request to do something. A refusal repeats the value of the frame's `refField`. */
export const request =
  (needed: PermMask, act: Request, refField = 'nonce'): FrameHandler =>
  (from, frame, hub) => {
    const community = communityOf(from, frame, hub);
    const ref = text(frame, refField);
    if (!community) return refuse(from, frame, "You aren't in this community.", ref);
    const may = hasPerm(rightsOf(community, from.account.id), needed);
    const error = may ? act(community, from, frame, hub) : NOT_ALLOWED;
    if (error) refuse(from, frame, error, ref);
  };

/** The id of what the frame changes, for the audit log. */
const targetOf = (frame: Frame): string =>
  ['userId', 'roleId', 'channelId', 'eventId', 'botId', 'code'].map((f) => text(frame, f)).find(Boolean) ??
  '';

/** A request that changes the community and is recorded in its audit log. */
export const change = (needed: PermMask, act: Request): FrameHandler =>
  request(needed, (community, from, frame, hub) => {
    const error = act(community, from, frame, hub);
    if (error) return error;
    const targetId = targetOf(frame);
    community.audit.unshift({
      id: newId(),
      ts: hub.world.now(),
      userId: from.account.id,
      action: frame.type,
      ...(targetId ? { targetId } : {}),
    });
    community.audit.length = Math.min(community.audit.length, MAX_AUDIT_ENTRIES);
    return undefined;
  });

export const tellMembers = (community: CommunityRecord, frame: Parameters<Hub['push']>[1], hub: Hub): void =>
  hub.push(community.members.keys(), frame);

/** The channels that a device was last sent, by community. */
const shownTo = part((_: Client) => new Map<string, ReadonlySet<string>>());

/** Sends the community to these members as each of them sees it now. */
export function announce(
  community: CommunityRecord,
  hub: Hub,
  memberIds: Iterable<string> = community.members.keys(),
): void {
  for (const client of [...new Set(memberIds)].flatMap((id) => hub.clientsOf(id))) {
    const shown = shownTo(client).get(community.id);
    const view = communityView(community, client.account.id, hub.world);
    const { channels } = withCounts(view, client.account, hub.world);
    const hasFound = channels.some(({ id, unread }) => unread && shown && !shown.has(id));
    shownTo(client).set(community.id, new Set(view.channels.map(({ id }) => id)));
    // A newly visible channel needs its unread count, which only the whole list carries.
    client.send(hasFound ? communityList(client, hub) : { type: 'community-upsert', community: view });
  }
}

/** All communities of the person, with the unread counts of each channel. */
export function communityList(client: Client, { world }: Hub): Frame {
  const me = client.account;
  const own = [...communitiesIn(world).values()].filter(({ members }) => members.has(me.id));
  const communities = own.map((community) => withCounts(communityView(community, me.id, world), me, world));
  for (const { id, channels } of communities) shownTo(client).set(id, new Set(channels.map((c) => c.id)));
  return { type: 'community-list', communities };
}

function withCounts(view: CommunityView, me: Account, world: World): CommunityView {
  const channels = view.channels.map((channel) => {
    const thread = threadsIn(world).get(`chan:${channel.id}`);
    return thread ? { ...channel, ...unreadOf(thread, me) } : channel;
  });
  return { ...view, channels };
}

export const memberView = (
  account: Account,
  member: MemberRecord,
  reader: Account | undefined,
): CommunityMember => ({
  ...memberCard(account, reader),
  roleIds: member.roleIds,
  ...(member.position ? { position: member.position } : {}),
});

/** The frame that tells of a new or changed member. */
export const memberNews =
  ({ id: communityId }: CommunityRecord, account: Account, member: MemberRecord, hub: Hub) =>
  (reader: string): Frame => ({
    type: 'community-member-delta',
    communityId,
    added: [memberView(account, member, hub.world.accounts.get(reader))],
    removedIds: [],
  });

function botViews(community: CommunityRecord, world: World): CommunityBot[] {
  return [...community.bots].flatMap(([botId, { permissions, channelIds }]) => {
    const bot = findBot(botId);
    if (!bot) return [];
    return [
      {
        botId,
        name: bot.name,
        online: !sleepingBotsIn(world).has(botId),
        permissions,
        scoped: channelIds !== undefined,
        ...(channelIds ? { channelIds } : {}),
        commands: bot.commands,
        commandChannelIds: community.channels
          .filter((c) => takesCommands(community, botId, c))
          .map((c) => c.id),
      },
    ];
  });
}

/** A community as it is sent: in JSON, the permissions by channel are a plain object. */
type CommunityView = Omit<Community, 'myPerms'> & {
  readonly myPerms: { readonly community: PermMask; readonly channels: Readonly<Record<string, PermMask>> };
};

function communityView(community: CommunityRecord, readerId: string, world: World): CommunityView {
  const { id, name, kind, createdAt, ownerId, roles, iconAccent, iconUrl, channelRetentionDays } = community;
  const channels = community.channels.filter((c) => sees(community, readerId, c));
  return {
    id,
    name,
    kind,
    createdAt,
    ownerId,
    roles,
    ...(iconAccent ? { iconAccent } : {}),
    ...(iconUrl ? { iconUrl } : {}),
    ...(channelRetentionDays ? { channelRetentionDays } : {}),
    ...community.companyPolicy,
    channels: channels.map((c) => ({
      id: c.id,
      name: c.name,
      kind: c.kind,
      topic: c.topic,
      position: community.channels.indexOf(c),
      private: isPrivate(c, community),
      aiPosts: c.aiPosts,
      ...(c.kind === 'voice' ? { roomId: c.id } : {}),
    })),
    bots: botViews(community, world),
    myPerms: {
      community: rightsOf(community, readerId),
      channels: Object.fromEntries(channels.map((c) => [c.id, rightsOf(community, readerId, c)])),
    },
  };
}
