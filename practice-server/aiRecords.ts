import type { Frame } from '../src/vocabulary/outbox';
import type { Hub } from './hub';
import type { Account, World } from './world';

/** An AI tool's access to one account. */
export interface AiToken {
  readonly id: string;
  readonly secret: string;
  readonly name: string;
  readonly createdAt: number;
  lastUsedAt?: number;
  readonly expiresAt?: number;
  caps: number;
  askFirst: boolean;
  /** Null: everybody who allows it. */
  recipients: readonly string[] | null;
  places: readonly Target[];
}

/** A conversation as AI frames name it. */
export type Target =
  | { readonly kind: 'dm'; readonly userId: string }
  | { readonly kind: 'group'; readonly groupId: string }
  | { readonly kind: 'channel'; readonly communityId: string; readonly channelId: string };

interface Activity {
  readonly id: string;
  readonly tokenId: string;
  readonly tokenName: string;
  readonly kind: string;
  readonly target: string;
  readonly count: number;
  readonly at: number;
}

interface Draft {
  readonly id: string;
  readonly target: Target;
  readonly tokenName: string;
  readonly body: string;
}

/** What one friend's AI tools may do towards an account. */
export interface Permission {
  readonly fromUserId: string;
  readonly state: 'pending' | 'allowed' | 'off' | 'declined';
  readonly requestedAt: number;
  readonly decidedAt?: number;
  readonly quiet: boolean;
  readonly seePresence: boolean;
  readonly waiting: readonly { readonly tokenName: string; readonly body: string }[];
}

export interface AiState {
  tokens: AiToken[];
  activity: Activity[];
  drafts: Draft[];
  readonly permissions: Map<string, Permission>;
}

export function aiOf(world: World, userId: string): AiState {
  let state = world.ai.get(userId);
  if (!state) {
    state = { tokens: [], activity: [], drafts: [], permissions: new Map() };
    world.ai.set(userId, state);
  }
  return state;
}

/** The tokens that still open something. */
export function liveTokens(userId: string, world: World): AiToken[] {
  const now = world.now();
  return aiOf(world, userId).tokens.filter((t) => !t.expiresAt || t.expiresAt > now);
}

/** The secret is shown once, when the token is made. */
export const shownToken = ({ secret: _secret, ...token }: AiToken) => token;

export const tokenList = (me: Account, hub: Hub): Frame => ({
  type: 'ai-token-list',
  tokens: liveTokens(me.id, hub.world).map(shownToken),
});

export const activityList = (me: Account, hub: Hub): Frame => ({
  type: 'ai-activity',
  entries: aiOf(hub.world, me.id).activity,
});

export const draftList = (me: Account, hub: Hub): Frame => ({
  type: 'ai-drafts',
  drafts: aiOf(hub.world, me.id).drafts,
});

export const permissionList = (me: Account, hub: Hub): Frame => ({
  type: 'ai-permissions',
  permissions: [...aiOf(hub.world, me.id).permissions.values()]
    .filter((p) => me.friends.has(p.fromUserId))
    .map(({ waiting, ...permission }) => ({ ...permission, held: waiting.length })),
});

const REACH = { pending: 'asked', allowed: 'can_message', off: 'turned_off', declined: 'declined' } as const;

/** How far this person's own AI gets with each friend. */
export const reachList = (me: Account, hub: Hub): Frame => ({
  type: 'ai-reach',
  friends: [...me.friends].map((userId) => {
    const given = aiOf(hub.world, userId).permissions.get(me.id);
    const open = hub.world.accounts.get(userId)?.profile.aiAllowAll;
    return { userId, status: given ? REACH[given.state] : open ? 'can_message' : 'ask' };
  }),
});

export const tell = (me: Account, list: (me: Account, hub: Hub) => Frame, hub: Hub): void =>
  hub.push([me.id], () => list(me, hub));

export function setPermission(me: Account, permission: Permission, hub: Hub): void {
  aiOf(hub.world, me.id).permissions.set(permission.fromUserId, permission);
  tell(me, permissionList, hub);
  const friend = hub.world.accounts.get(permission.fromUserId);
  if (friend) tell(friend, reachList, hub);
}

export const newRequest = (fromUserId: string, now: number): Permission => ({
  fromUserId,
  state: 'pending',
  requestedAt: now,
  quiet: false,
  seePresence: true,
  waiting: [],
});
