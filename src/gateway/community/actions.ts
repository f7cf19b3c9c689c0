// The requests that a member can send to a community, one frame each. Answers and refusals come as frames of their own.
// No screen on the phone manages roles and channels yet.

import type { Channel, CommunityMember } from '../../vocabulary/community/communities';
import type { PermMask } from '../../vocabulary/community/permissions';
import { type Send, sendGiven } from '../line/sentFrames';
import type { communitySends } from './sends';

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

/** Each action answers whether its frame went out at once. Fields without a value are left out. */
export function createCommunityActions(send: Send<typeof communitySends>) {
  const ask = sendGiven(send);

  const members = {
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
  };

  const channels = {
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
  };

  const rights = {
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

  return { ...members, ...channels, ...rights };
}
