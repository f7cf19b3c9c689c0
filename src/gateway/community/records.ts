// How frames change what is held of communities. Every function gives the very object back that it
// got when nothing changed.

import type { ChatMessage } from '../../vocabulary/chat/messages';
import type {
  Channel,
  Community,
  CommunityBot,
  CommunityMember,
  CommunityRole,
  InvitePreview,
} from '../../vocabulary/community/communities';
import type { MyPerms, PermMask } from '../../vocabulary/community/permissions';
import { given } from '../../vocabulary/given';
import { pruneWhere, withKey } from '../../vocabulary/maps';
import { botDisplayLabel, DELETED_BOT_LABEL } from '../../vocabulary/people/names';
import type { Friend } from '../../vocabulary/people/people';

export type Roster = ReadonlyMap<string, CommunityMember>;

/** A community as frames carry it: the rights of its channels stand in a plain object. */
export type FramedCommunity = Omit<Community, 'myPerms'> & {
  readonly myPerms: Omit<MyPerms, 'channels'> & { readonly channels?: Readonly<Record<string, PermMask>> };
};

export const communityFromFrame = (framed: FramedCommunity): Community => ({
  ...framed,
  myPerms: { ...framed.myPerms, channels: new Map(Object.entries(framed.myPerms.channels ?? {})) },
});

/** The channels that a community had and no longer has. */
export function channelsGone(before: Community, after: Community): ReadonlySet<string> {
  const left = new Set(after.channels.map((c: Channel) => c.id));
  return new Set(before.channels.map((c) => c.id).filter((id) => !left.has(id)));
}

export function applyBotStatus<B extends readonly CommunityBot[] | undefined>(
  bots: B,
  botId: string,
  online: boolean,
): B {
  const isNews = (bot: CommunityBot) => bot.botId === botId && bot.online !== online;
  if (!bots?.some(isNews)) return bots;
  return bots.map((bot) => (isNews(bot) ? { ...bot, online } : bot)) as readonly CommunityBot[] as B;
}

export function withRole(roles: readonly CommunityRole[], role: CommunityRole): readonly CommunityRole[] {
  const at = roles.findIndex((r) => r.id === role.id);
  return at < 0 ? [...roles, role] : roles.with(at, role);
}

export const rosterOf = (members: readonly CommunityMember[]): Roster =>
  new Map(members.map((m) => [m.userId, m]));

const withMembers = (roster: Roster, members: readonly CommunityMember[]): Roster =>
  members.reduce((next, member) => withKey(next, member.userId, member), roster);

export function withRosterDelta(
  roster: Roster,
  added: readonly CommunityMember[],
  removedIds: readonly string[],
): Roster {
  const gone = new Set(removedIds);
  const grown = withMembers(roster, added);
  return gone.size === 0 ? grown : pruneWhere(grown, (_member, id) => gone.has(id));
}

export function withoutMemberRole(roster: Roster, roleId: string): Roster {
  const holders = [...roster.values()].filter((m) => m.roleIds.includes(roleId));
  return withMembers(
    roster,
    holders.map((m) => ({ ...m, roleIds: m.roleIds.filter((id) => id !== roleId) })),
  );
}

export function previewFromFrame(frame: InvitePreview): InvitePreview {
  const { code, valid, communityId, name, iconAccent, iconUrl, memberCount, reason, lockedUntil } = frame;
  return given({ code, valid, communityId, name, iconAccent, iconUrl, memberCount, reason, lockedUntil });
}

interface AuditEntry {
  readonly id: string;
  readonly ts: number;
  readonly [field: string]: unknown;
}

export interface AuditPage {
  /** Newest first. */
  readonly entries: readonly AuditEntry[];
  readonly more: boolean;
}

/** What is loaded of the logs: by community id, then by the action that the log was filtered by ("" for none). */
type CommunityAudit = ReadonlyMap<string, ReadonlyMap<string, AuditPage>>;

interface AuditFrame extends AuditPage {
  readonly communityId: string;
  readonly action?: string;
  /** On a page of older entries: the last entry of the page before it. */
  readonly beforeId?: string;
}

export function applyCommunityAudit(audit: CommunityAudit, frame: AuditFrame): CommunityAudit {
  const { communityId, action = '', beforeId, more } = frame;
  const pages = audit.get(communityId) ?? new Map<string, AuditPage>();
  const held = pages.get(action)?.entries ?? [];
  if (beforeId && held.at(-1)?.id !== beforeId) return audit;
  const entries = beforeId ? [...held, ...frame.entries] : frame.entries;
  return withKey(audit, communityId, withKey(pages, action, { entries, more }));
}

export type ErrorHandler = (error: string) => void;

export interface CommunityErrorFrame {
  readonly error: string;
  /** The type of the frame that was refused. */
  readonly for?: string;
  /** The nonce or record that the refused frame named. */
  readonly ref?: string;
}

export const errorClaimKey = (kind: string, ref?: string | null): string => `${kind}|${ref ?? ''}`;

/** Takes out the handler that claimed this refusal: a claim is good for one refusal only. */
export function takeErrorClaimant(
  claims: Map<string, ErrorHandler>,
  frame: Pick<CommunityErrorFrame, 'for' | 'ref'>,
): ErrorHandler | null {
  if (!frame.for) return null;
  const key = errorClaimKey(frame.for, frame.ref);
  const handler = claims.get(key) ?? null;
  claims.delete(key);
  return handler;
}

export const UNKNOWN_AUTHOR = 'Someone';

export function channelAuthorName(
  message: Pick<ChatMessage, 'fromUserId' | 'fromKind'>,
  community: Pick<Community, 'bots'>,
  roster: Roster | undefined,
  friends: readonly Friend[] = [],
): string {
  const { fromUserId } = message;
  if (message.fromKind !== 'bot') {
    // The roster comes only when a screen asks for it.
    const known = roster?.get(fromUserId) ?? friends.find(({ userId }) => userId === fromUserId);
    return known?.displayName ?? UNKNOWN_AUTHOR;
  }
  const bot = community.bots?.find((b) => b.botId === fromUserId);
  return bot ? botDisplayLabel(bot.name) : DELETED_BOT_LABEL;
}
