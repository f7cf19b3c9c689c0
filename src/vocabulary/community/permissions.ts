// What members and bots may do in a community. The server decides; these rules tell the screens what to offer. No
// screen manages roles yet: the labels, descriptions and sections of the permissions are for one to come.

export const PERM = {
  VIEW: 1 << 0,
  POST: 1 << 1,
  MANAGE_MESSAGES: 1 << 2,
  JOIN_CALL: 1 << 3,
  START_CALL: 1 << 4,
  ADD_REACTIONS: 1 << 5,
  INVITE: 1 << 6,
  KICK: 1 << 7,
  MANAGE_CHANNELS: 1 << 8,
  MANAGE_ROLES: 1 << 9,
  MANAGE_COMMUNITY: 1 << 10,
  ADMINISTRATOR: 1 << 11,
  ATTACH_FILES: 1 << 12,
  MANAGE_EVENTS: 1 << 13,
  MANAGE_ORG: 1 << 14,
  MANAGE_SCHEDULE: 1 << 15,
  APPROVE_SCHEDULE: 1 << 16,
  MANAGE_OWN_SCHEDULE: 1 << 17,
  MANAGE_LEAVE: 1 << 18,
  APPROVE_LEAVE: 1 << 19,
  VIEW_AUDIT_LOG: 1 << 20,
  READ_MEMBERS: 1 << 21,
  REMOTE_CONTROL: 1 << 22,
  BAN: 1 << 23,
} as const;
/** Bits of `PERM`. */
export type PermMask = number;

export const ALL_PERMS: PermMask = Object.values(PERM).reduce((mask, bit) => mask | bit, 0);
/** The only rights a bot can be given. */
export const BOT_ALLOWED_PERMS: PermMask = PERM.VIEW | PERM.POST | PERM.ADD_REACTIONS | PERM.READ_MEMBERS;
/** Bot rights that the role editor has no row for. */
export const BOT_ONLY_PERMS: PermMask = PERM.READ_MEMBERS;
export const BOT_PERMS_EVERY_MEMBER_HOLDS: PermMask = PERM.READ_MEMBERS;
export const COMPANY_ONLY_PERMS: PermMask =
  PERM.MANAGE_ORG |
  PERM.MANAGE_SCHEDULE |
  PERM.APPROVE_SCHEDULE |
  PERM.MANAGE_OWN_SCHEDULE |
  PERM.MANAGE_LEAVE |
  PERM.APPROVE_LEAVE;
/** Shown below the sections of the role editor. */
const APART_PERMS: PermMask = PERM.ADMINISTRATOR;
/** Can't be taken from the everyone role. */
export const EVERYONE_PINNED_PERMS: PermMask = PERM.VIEW;

/** A member's own rights in one community, as the server worked them out. */
export interface MyPerms {
  readonly community: PermMask;
  readonly channels: ReadonlyMap<string, PermMask>;
  /** The permissions from which this member's grants are derived; absent when they equal `community`. */
  readonly authority?: PermMask;
}

/** How one role's rights change inside one channel. */
export interface ChannelOverride {
  readonly roleId: string;
  readonly allow: PermMask;
  readonly deny: PermMask;
}

interface RankedRole {
  readonly id: string;
  /** Higher is more senior. */
  readonly rank: number;
  readonly permissions: PermMask;
  /** Every member holds a managed role. */
  readonly managed?: boolean;
}

export interface MemberRoleSet {
  readonly isOwner: boolean;
  readonly roles: readonly RankedRole[];
  readonly assignedRoleIds: ReadonlySet<string>;
}

const PERM_CATEGORIES = ['text', 'voice', 'moderation', 'general', 'company'] as const;
type PermCategory = (typeof PERM_CATEGORIES)[number];

const PERM_CATEGORY_META: readonly { readonly category: PermCategory; readonly label: string }[] = [
  { category: 'text', label: 'Text channels' },
  { category: 'voice', label: 'Voice channels' },
  { category: 'moderation', label: 'Moderation' },
  { category: 'general', label: 'Management' },
  { category: 'company', label: 'Company' },
];

interface BotPermMeta {
  readonly bit: PermMask;
  readonly label: string;
  readonly description: string;
}

export interface PermMeta extends BotPermMeta {
  readonly category: PermCategory;
  readonly tier: 'base' | 'company';
}

const PERM_META: readonly PermMeta[] = [
  {
    bit: PERM.POST,
    label: 'Send messages',
    description: 'Post in text channels.',
    category: 'text',
    tier: 'base',
  },
  {
    bit: PERM.ATTACH_FILES,
    label: 'Attach media',
    description: 'Post pictures and files in text channels.',
    category: 'text',
    tier: 'base',
  },
  {
    bit: PERM.ADD_REACTIONS,
    label: 'Add reactions',
    description: 'React to messages.',
    category: 'text',
    tier: 'base',
  },
  {
    bit: PERM.JOIN_CALL,
    label: 'Join voice',
    description: 'Join an active voice channel.',
    category: 'voice',
    tier: 'base',
  },
  {
    bit: PERM.START_CALL,
    label: 'Start voice',
    description: 'Be the first into a voice channel.',
    category: 'voice',
    tier: 'base',
  },
  {
    bit: PERM.REMOTE_CONTROL,
    label: 'Request remote control',
    description: 'Ask someone sharing their screen to let you control it. They still say yes or no.',
    category: 'voice',
    tier: 'base',
  },
  {
    bit: PERM.MANAGE_MESSAGES,
    label: 'Manage messages',
    description: "Delete anyone's messages.",
    category: 'moderation',
    tier: 'base',
  },
  {
    bit: PERM.KICK,
    label: 'Kick members',
    description: 'Remove members (below your rank), for now or for a set time.',
    category: 'moderation',
    tier: 'base',
  },
  {
    bit: PERM.BAN,
    label: 'Ban members',
    description: 'Keep someone out until a ban is lifted, including people who already left.',
    category: 'moderation',
    tier: 'base',
  },
  {
    bit: PERM.VIEW_AUDIT_LOG,
    label: 'View audit log',
    description: 'See who changed this community, and when. Read-only — it grants nothing else.',
    category: 'moderation',
    tier: 'base',
  },
  {
    bit: PERM.INVITE,
    label: 'Add members',
    description: 'Add your friends to the community.',
    category: 'general',
    tier: 'base',
  },
  {
    bit: PERM.MANAGE_EVENTS,
    label: 'Manage events',
    description: 'Schedule, edit, and cancel events on the calendar.',
    category: 'general',
    tier: 'base',
  },
  {
    bit: PERM.MANAGE_CHANNELS,
    label: 'Manage channels',
    description: 'Create, rename, and delete channels.',
    category: 'general',
    tier: 'base',
  },
  {
    bit: PERM.MANAGE_ROLES,
    label: 'Manage roles',
    description: 'Create roles and assign them (below your rank).',
    category: 'general',
    tier: 'base',
  },
  {
    bit: PERM.MANAGE_COMMUNITY,
    label: 'Manage community',
    description: 'Edit community-wide settings.',
    category: 'general',
    tier: 'base',
  },
  {
    bit: PERM.MANAGE_OWN_SCHEDULE,
    label: 'Change own working hours',
    description: 'Move your own hours to other days without needing approval.',
    category: 'company',
    tier: 'company',
  },
  {
    bit: PERM.APPROVE_SCHEDULE,
    label: 'Approve schedule changes',
    description: "Accept or decline members' requests to move their working hours.",
    category: 'company',
    tier: 'company',
  },
  {
    bit: PERM.APPROVE_LEAVE,
    label: 'Approve leave',
    description: 'Decide leave requests from members below your rank.',
    category: 'company',
    tier: 'company',
  },
  {
    bit: PERM.MANAGE_SCHEDULE,
    label: 'Set working schedules',
    description: "Set members' contracted hours and working week.",
    category: 'company',
    tier: 'company',
  },
  {
    bit: PERM.MANAGE_LEAVE,
    label: 'Manage leave',
    description: "Define leave types and set members' entitlements.",
    category: 'company',
    tier: 'company',
  },
  {
    bit: PERM.MANAGE_ORG,
    label: 'Manage org',
    description: "Set members' job titles, departments, and who reports to whom.",
    category: 'company',
    tier: 'company',
  },
  {
    bit: PERM.ADMINISTRATOR,
    label: 'Administrator',
    description: 'Grants every permission. Assign with care.',
    category: 'general',
    tier: 'base',
  },
];

export const BOT_PERM_META: readonly BotPermMeta[] = [
  { bit: PERM.VIEW, label: 'Read messages', description: 'See channels and read what is posted.' },
  { bit: PERM.POST, label: 'Send messages', description: 'Post its own messages.' },
  { bit: PERM.ADD_REACTIONS, label: 'Add reactions', description: 'React to messages.' },
  {
    bit: PERM.READ_MEMBERS,
    label: 'Read the member list',
    description: 'See who is in the community — names and ids, including people who never post.',
  },
];

type MaybeMask = PermMask | null | undefined;

/** Whether the mask holds every one of the bits. */
export function hasPerm(mask: MaybeMask, bits: PermMask): boolean {
  return ((mask ?? 0) & bits) === bits;
}

/** The permissions in a channel, or in the community when no channel is named. */
export function resolveMask(perms: MyPerms | null | undefined, channelId?: string): PermMask {
  const inChannel = channelId === undefined ? undefined : perms?.channels.get(channelId);
  return inChannel ?? perms?.community ?? 0;
}

function heldRoles({ roles, assignedRoleIds }: MemberRoleSet): RankedRole[] {
  return roles.filter((role) => role.managed || assignedRoleIds.has(role.id));
}

const widenAdministrator = (mask: PermMask): PermMask =>
  hasPerm(mask, PERM.ADMINISTRATOR) ? ALL_PERMS : mask & ALL_PERMS;

export function computePerms(member: MemberRoleSet): PermMask {
  if (member.isOwner) return ALL_PERMS;
  return widenAdministrator(heldRoles(member).reduce((mask, role) => mask | role.permissions, 0));
}

/** Overrides apply from the lowest rank up, so the most senior role has the last word on a bit. */
export function computeChannelPerms(
  member: MemberRoleSet & { readonly overrides: readonly ChannelOverride[] },
): PermMask {
  const base = computePerms(member);
  if (base === ALL_PERMS || member.overrides.length === 0) return base;
  const byRole = new Map(member.overrides.map((override) => [override.roleId, override]));
  const mask = heldRoles(member)
    .sort((a, b) => a.rank - b.rank || (a.id < b.id ? -1 : 1))
    .reduce((held, role) => {
      const override = byRole.get(role.id);
      return override ? (held & ~override.deny) | override.allow : held;
    }, base);
  return mask & ALL_PERMS;
}

export function computeMaxRank(member: MemberRoleSet): number {
  if (member.isOwner) return Number.POSITIVE_INFINITY;
  return heldRoles(member).reduce((rank, role) => Math.max(rank, role.rank), 0);
}

/** The permissions that a member may grant to roles. */
export function grantableMask(mask: MaybeMask, isOwner = false): PermMask {
  return isOwner || hasPerm(mask, PERM.ADMINISTRATOR) ? ALL_PERMS : (mask ?? 0);
}

/** The editor's own rights that saving `draft` as the role's rights would take away. */
export function bitsLostByRoleEdit(
  member: MemberRoleSet & { readonly roleId: string; readonly draft: PermMask },
): PermMask {
  const roles = member.roles.map((role) =>
    role.id === member.roleId ? { ...role, permissions: member.draft } : role,
  );
  return computePerms(member) & ~computePerms({ ...member, roles });
}

export interface RoleRowInput {
  /** The role's rights as edited. */
  readonly draft?: PermMask;
  /** The rights of the everyone role. */
  readonly everyone?: PermMask;
  /** Whether the person may change this role at all. */
  readonly editable: boolean;
  readonly grantable?: PermMask;
}

export interface PermRowState {
  readonly granted: boolean;
  /** Granted here, or held through `via`. */
  readonly effective: boolean;
  readonly via: 'administrator' | 'everyone' | null;
  readonly locked: boolean;
  readonly lockReason: 'read-only' | 'not-grantable' | 'implied' | null;
}

export function rolePermRowState(bit: PermMask, row: RoleRowInput): PermRowState {
  const implied = bit !== PERM.ADMINISTRATOR && hasPerm(row.draft, PERM.ADMINISTRATOR);
  const via = implied ? 'administrator' : hasPerm(row.everyone, bit) ? 'everyone' : null;
  const granted = hasPerm(row.draft, bit);
  let lockReason: PermRowState['lockReason'] = null;
  if (!row.editable) lockReason = 'read-only';
  else if (!hasPerm(row.grantable, bit)) lockReason = 'not-grantable';
  else if (implied) lockReason = 'implied';
  return { granted, effective: granted || via !== null, via, locked: lockReason !== null, lockReason };
}

function permMetaFor(isCompany: boolean): PermMeta[] {
  return PERM_META.filter((row) => isCompany || row.tier === 'base');
}

const isApart = (row: PermMeta) => (row.bit & APART_PERMS) !== 0;

export interface PermSection {
  readonly category: PermCategory;
  readonly label: string;
  readonly perms: readonly PermMeta[];
}

export function permSectionsFor(isCompany: boolean): PermSection[] {
  const rows = permMetaFor(isCompany).filter((row) => !isApart(row));
  return PERM_CATEGORY_META.map((section) => ({
    ...section,
    perms: rows.filter((row) => row.category === section.category),
  })).filter((section) => section.perms.length > 0);
}

export function apartPermsFor(isCompany: boolean): PermMeta[] {
  return permMetaFor(isCompany).filter(isApart);
}

/** The name of a permission in `PERM`; a mask of several bits is written as its number. */
export function permKeyFor(bit: PermMask): string {
  return Object.entries(PERM).find(([, value]) => value === bit)?.[0] ?? String(bit);
}

export function botActsInChannel(
  bot: {
    readonly permissions?: PermMask;
    readonly channelIds?: readonly string[];
    readonly scoped?: boolean;
  },
  channel: { readonly id: string; readonly kind: string; readonly private?: boolean },
  needed: PermMask = PERM.VIEW,
): boolean {
  if (channel.kind !== 'text' || !hasPerm(bot.permissions, needed)) return false;
  const open = !bot.scoped && !channel.private;
  return open || (bot.channelIds?.includes(channel.id) ?? false);
}
