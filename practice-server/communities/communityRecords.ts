import type {
  Channel,
  Community,
  CommunityEvent,
  CommunityRole,
} from '../../src/vocabulary/community/communities';
import type { CommunityKind } from '../../src/vocabulary/community/communityKinds';
import {
  botActsInChannel,
  type ChannelOverride,
  computeChannelPerms,
  computeMaxRank,
  computePerms,
  hasPerm,
  type MemberRoleSet,
  PERM,
  type PermMask,
} from '../../src/vocabulary/community/permissions';
import { newId } from '../ids';
import { part, type World } from '../world';

/** A community as stored; what each member sees of it is computed when it is sent. */
export interface CommunityRecord {
  readonly id: string;
  readonly kind: CommunityKind;
  readonly createdAt: number;
  name: string;
  ownerId: string;
  iconAccent?: string;
  iconUrl?: string;
  channelRetentionDays?: number;
  /** A company's rules on working time and leave. */
  companyPolicy?: Pick<Community, 'scheduleHorizonDays' | 'workLimit' | 'workLocationsOff' | 'leaveCarry'>;
  invitesPaused: boolean;
  maxMembers: number;
  /** The first one is the everyone role. */
  roles: CommunityRole[];
  /** In the order in which they are shown. */
  channels: ChannelRecord[];
  readonly members: Map<string, MemberRecord>;
  readonly bots: Map<string, InstalledBot>;
  readonly bans: Map<string, { readonly userId: string; readonly byUserId: string; readonly at: number }>;
  /** By user id, the time until which a removed person can't rejoin. */
  readonly lockouts: Map<string, number>;
  readonly invites: Map<string, Invite>;
  readonly events: Map<string, EventRecord>;
  /** Newest first. */
  readonly audit: AuditEntry[];
}

export const communitiesIn = part((_: World) => new Map<string, CommunityRecord>());

export interface MemberRecord {
  roleIds: string[];
  position?: { title?: string; department?: string; managerId?: string };
}

export interface ChannelRecord extends Pick<Channel, 'id' | 'kind'> {
  name: string;
  topic: string;
  aiPosts: boolean;
  overrides: ChannelOverride[];
}

interface InstalledBot {
  readonly permissions: PermMask;
  /** When given, the bot acts only there. */
  readonly channelIds?: readonly string[];
}

export interface Invite {
  readonly code: string;
  readonly createdBy: string;
  readonly createdAt: number;
  readonly expiresAt?: number;
  readonly maxUses?: number;
  readonly uses: number;
  readonly revoked: boolean;
}

export interface EventRecord {
  readonly event: CommunityEvent;
  readonly createdBy: string;
  readonly invitees: ReadonlySet<string>;
  /** The times that the series gave this occurrence. */
  readonly slot: Pick<CommunityEvent, 'startsAt' | 'endsAt'>;
}

interface AuditEntry {
  readonly id: string;
  readonly ts: number;
  readonly userId: string;
  readonly action: string;
  readonly targetId?: string;
}

const EVERYONE: PermMask =
  PERM.VIEW |
  PERM.POST |
  PERM.ADD_REACTIONS |
  PERM.ATTACH_FILES |
  PERM.JOIN_CALL |
  PERM.START_CALL |
  PERM.INVITE |
  PERM.READ_MEMBERS;

export function newChannel(kind: Channel['kind'], name: string, topic = ''): ChannelRecord {
  return { id: newId(), kind, name, topic, aiPosts: false, overrides: [] };
}

export function newCommunity(
  name: string,
  kind: CommunityKind,
  ownerId: string,
  createdAt: number,
): CommunityRecord {
  return {
    id: newId(),
    kind,
    createdAt,
    name,
    ownerId,
    invitesPaused: false,
    maxMembers: 500,
    roles: [{ id: newId(), name: 'Everyone', rank: 0, permissions: EVERYONE, managed: true }],
    channels: [newChannel('text', 'general'), newChannel('voice', 'Lounge')],
    members: new Map([[ownerId, { roleIds: [] }]]),
    bots: new Map(),
    bans: new Map(),
    lockouts: new Map(),
    invites: new Map(),
    events: new Map(),
    audit: [],
  };
}

const roleSet = (community: CommunityRecord, userId: string): MemberRoleSet => ({
  isOwner: community.ownerId === userId,
  roles: community.roles,
  assignedRoleIds: new Set(community.members.get(userId)?.roleIds),
});

/** A member's rights in the community, or in one of its channels. Nobody else has any. */
export function rightsOf(community: CommunityRecord, userId: string, channel?: ChannelRecord): PermMask {
  if (!community.members.has(userId)) return 0;
  const member = roleSet(community, userId);
  return channel ? computeChannelPerms({ ...member, overrides: channel.overrides }) : computePerms(member);
}

export const sees = (community: CommunityRecord, userId: string, channel: ChannelRecord): boolean =>
  hasPerm(rightsOf(community, userId, channel), PERM.VIEW);

export const viewersOf = (community: CommunityRecord, channel: ChannelRecord): string[] =>
  [...community.members.keys()].filter((id) => sees(community, id, channel));

export const rankOf = (community: CommunityRecord, userId: string): number =>
  computeMaxRank(roleSet(community, userId));

/** Nobody acts on the owner, on equals or on oneself. */
export const outranks = (community: CommunityRecord, userId: string, otherId: string): boolean =>
  otherId !== community.ownerId && rankOf(community, userId) > rankOf(community, otherId);

export const isPrivate = ({ overrides }: ChannelRecord, { roles }: CommunityRecord): boolean =>
  overrides.some((o) => o.roleId === roles[0]?.id && hasPerm(o.deny, PERM.VIEW));

/** Whether an installed bot takes commands in this channel. */
export function takesCommands(community: CommunityRecord, botId: string, channel: ChannelRecord): boolean {
  const bot = community.bots.get(botId);
  if (!bot) return false;
  const scoped = bot.channelIds !== undefined;
  const place = { ...channel, private: isPrivate(channel, community) };
  return botActsInChannel({ ...bot, scoped }, place, PERM.VIEW | PERM.POST);
}
