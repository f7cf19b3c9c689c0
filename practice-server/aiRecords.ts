import type {
  AiActivityEntry,
  AiDraft,
  AiPermission,
  AiTokenSettings,
  AiToken as ShownToken,
} from '../src/gateway/ai/records';
import type { Frame } from '../src/vocabulary/chat/outbox';
import type { Hub } from './hub';
import type { Account, World } from './world';

/** An AI tool's access to one account; its owner's app sees all but the secret. */
export type AiToken = { readonly secret: string } & {
  -readonly [Field in keyof (ShownToken & AiTokenSettings)]: (ShownToken & AiTokenSettings)[Field];
};

/** What one friend's AI tools may do towards an account. */
export interface Permission extends Omit<AiPermission, 'held' | 'dropsAt'> {
  readonly waiting: readonly { readonly tokenName: string; readonly body: string }[];
}

export interface AiState {
  tokens: AiToken[];
  activity: AiActivityEntry[];
  drafts: AiDraft[];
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
