// What the managers of a community do and see: its channels, roles, members, invites, bans, bots and log. No screen uses
// this yet.
import type { Clock } from '../../platform/clock';
import { LiveMap, LiveMaps } from '../../state/live';
import type { Signal } from '../../state/signal';
import { beginRequest } from '../../vocabulary/chat/timing';
import type { Channel, CommunityMember } from '../../vocabulary/community/communities';
import type { ChannelOverride, PermMask } from '../../vocabulary/community/permissions';
import { type Send, sendGiven } from '../line/sentFrames';
import type { Handlers } from '../synchroniser';
import type { communityFrames } from './frames';
import type { communitySends } from './sends';

/** Records whose content is the server's own; the screens show them as they came. */
type ServerRecord = Readonly<Record<string, unknown>>;

interface AuditPage {
  /** Newest first. */
  readonly entries: readonly (ServerRecord & { readonly id: string; readonly ts: number })[];
  readonly more: boolean;
}

interface AuditCursor {
  readonly ts: number;
  readonly id: string;
}

interface RoleOptions {
  readonly permissions?: PermMask;
  readonly color?: string;
  readonly rank?: number;
}

interface InviteOptions {
  readonly maxUses?: number;
  readonly expiresIn?: number;
}

/** Each sends one frame, and returns whether it went out at once. Fields without a value are left out. */
function requestsOf(send: Send<typeof communitySends>) {
  const ask = sendGiven(send);
  return {
    removeCommunityMember: (communityId: string, userId: string, lockoutMs?: number) =>
      ask('community-remove-member', { communityId, userId, lockoutMs }),
    banCommunityMember: (communityId: string, userId: string) =>
      ask('community-ban', { communityId, userId }),
    unbanCommunityMember: (communityId: string, userId: string) =>
      ask('community-unban', { communityId, userId }),
    requestCommunityBans: (communityId: string) => ask('community-bans-req', { communityId }),
    setMemberPosition: (
      communityId: string,
      userId: string,
      position: NonNullable<CommunityMember['position']>,
    ) => ask('community-member-position-set', { communityId, userId, ...position }),
    leaveCommunity: (communityId: string) => ask('community-leave', { communityId }),
    updateCommunity: (communityId: string, changes: object) =>
      ask('community-update', { communityId, ...changes }),
    deleteCommunity: (communityId: string) => ask('community-delete', { communityId }),
    transferCommunityOwner: (communityId: string, userId: string) =>
      ask('community-transfer-owner', { communityId, userId }),
    requestCommunityAudit: (communityId: string, cursor?: AuditCursor | null, action?: string) =>
      ask('community-audit-req', {
        communityId,
        beforeTs: cursor?.ts,
        beforeId: cursor?.id,
        action: action || undefined,
      }),
    createChannel: (communityId: string, kind: Channel['kind'], name: string, topic: string) =>
      ask('channel-create', { communityId, kind, name, topic }),
    updateChannel: (communityId: string, channelId: string, changes: object) =>
      ask('channel-update', { communityId, channelId, ...changes }),
    setChannelAiPosts: (communityId: string, channelId: string, allow: boolean) =>
      ask('channel-ai-set', { communityId, channelId, allow }),
    deleteChannel: (communityId: string, channelId: string) =>
      ask('channel-delete', { communityId, channelId }),
    reorderChannels: (communityId: string, orderedChannelIds: readonly string[]) =>
      ask('channel-reorder', { communityId, orderedChannelIds }),
    createRole: (communityId: string, name: string, { permissions, color, rank }: RoleOptions = {}) =>
      ask('community-role-create', { communityId, name, permissions, color, rank }),
    updateRole: (communityId: string, roleId: string, changes: object) =>
      ask('community-role-update', { communityId, roleId, ...changes }),
    deleteRole: (communityId: string, roleId: string) =>
      ask('community-role-delete', { communityId, roleId }),
    setMemberRoles: (
      communityId: string,
      userId: string,
      add: readonly string[],
      remove: readonly string[],
    ) => ask('community-member-roles', { communityId, userId, add, remove }),
    reorderRoles: (communityId: string, orderedRoleIds: readonly string[]) =>
      ask('community-roles-reorder', { communityId, orderedRoleIds }),
    setChannelOverride: (
      communityId: string,
      channelId: string,
      roleId: string,
      allow: PermMask,
      deny: PermMask,
    ) => ask('channel-set-override', { communityId, channelId, roleId, allow, deny }),
    requestChannelOverrides: (communityId: string, channelId: string) =>
      ask('channel-overrides-req', { communityId, channelId }),
    createCommunityInvite: (communityId: string, { maxUses, expiresIn }: InviteOptions = {}) =>
      ask('community-invite-create', { communityId, maxUses, expiresIn }),
    requestCommunityInvites: (communityId: string) => ask('community-invite-list', { communityId }),
    revokeCommunityInvite: (communityId: string, code: string) =>
      ask('community-invite-revoke', { communityId, code }),
    installCommunityBot: (
      communityId: string,
      botId: string,
      permissions: PermMask,
      channelIds?: readonly string[],
    ) => ask('community-bot-install', { communityId, botId, permissions, channelIds }),
    uninstallCommunityBot: (communityId: string, botId: string) =>
      ask('community-bot-uninstall', { communityId, botId }),
  };
}

export function createCommunityManagement(signal: Signal, clock: Clock, send: Send<typeof communitySends>) {
  const overrides = new LiveMap<string, readonly ChannelOverride[]>(signal);
  const overridesAt = new LiveMap<string, number>(signal);
  const overridesAskedAt = new LiveMap<string, number>(signal);
  /** The same for the requests that may still be answered. */
  const overridesAsks = new Map<string, number>();
  const invites = new LiveMap<string, readonly ServerRecord[]>(signal);
  const bans = new LiveMap<string, readonly ServerRecord[]>(signal);
  /** By community id, then by the action that the log was filtered by ("" for none). */
  const audit = new LiveMaps<string, string, AuditPage>(signal);
  const bots = new LiveMap<string, ServerRecord>(signal);

  const actions = {
    ...requestsOf(send),
    requestCommunityOverrides(communityId: string) {
      const now = clock.now();
      if (!beginRequest(overridesAsks, communityId, now)) return;
      overridesAskedAt.set(communityId, now);
      send({ type: 'community-overrides-req', communityId });
    },
    peekBot(botId: string) {
      bots.delete(botId);
      send({ type: 'bot-peek-req', botId });
    },
  };

  const handlers: Handlers<typeof communityFrames> = {
    'channel-overrides': (frame) => overrides.set(frame.channelId, frame.overrides),
    'community-overrides'(frame) {
      for (const channel of frame.channels) overrides.set(channel.channelId, channel.overrides);
      overridesAt.set(frame.communityId, clock.now());
      overridesAsks.delete(frame.communityId);
    },
    'community-invites': (frame) => invites.set(frame.communityId, frame.invites),
    'community-bans': (frame) => bans.set(frame.communityId, frame.bans),
    'community-audit'({ communityId, action = '', beforeId, entries, more }) {
      const held = audit.get(communityId)?.get(action)?.entries ?? [];
      // A page of older entries names the last one of the page that it follows.
      if (beforeId && held.at(-1)?.id !== beforeId) return;
      audit.setIn(communityId, action, { entries: beforeId ? [...held, ...entries] : entries, more });
    },
    'bot-peek': ({ botId, bot }) => bots.set(botId, bot),
  };

  return {
    actions,
    handlers,
    lists: () => ({
      overrides: overrides.snapshot,
      overridesAt: overridesAt.snapshot,
      overridesAskedAt: overridesAskedAt.snapshot,
      invites: invites.snapshot,
      bans: bans.snapshot,
      audit: audit.snapshot,
      botInfoById: bots.snapshot,
    }),
    onConnected: () => overridesAsks.clear(),
    keepChannels: (isKept: (channelId: string) => boolean) => overrides.keep(isKept),
    keepCommunities(isKept: (communityId: string) => boolean) {
      for (const map of [overridesAt, overridesAskedAt, invites, bans, audit]) map.keep(isKept);
      for (const id of overridesAsks.keys()) if (!isKept(id)) overridesAsks.delete(id);
    },
    forgetBots: () => bots.clear(),
  };
}
