import type {
  AiActivityEntry,
  AiDraft,
  AiPermission,
  AiTokenSettings,
  AiToken as ShownToken,
} from '../../src/gateway/ai/records';
import type { AiActivityKind, AiReachStatus } from '../../src/vocabulary/aiTexts';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import type { Hub } from '../hub';
import { newId } from '../ids';
import type { Account } from '../people/accounts';
import { part, type World } from '../world';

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

export const aiOf = part(
  (_: Account): AiState => ({ tokens: [], activity: [], drafts: [], permissions: new Map() }),
);

/** The tokens that haven't expired. */
export function liveTokens(owner: Account, world: World): AiToken[] {
  const now = world.now();
  return aiOf(owner).tokens.filter((t) => !t.expiresAt || t.expiresAt > now);
}

/** The owner and the record of the token with this secret. */
export const holderOf = (secret: string, world: World) =>
  [...world.accounts.values()]
    .flatMap((owner) => liveTokens(owner, world).map((token) => ({ owner, token })))
    .find(({ token }) => token.secret === secret);

/** A token without its secret, which the owner sees only once, when the token is made. */
export const shownToken = ({ secret: _secret, ...token }: AiToken) => token;

export const tokenList = (me: Account, hub: Hub): Frame => ({
  type: 'ai-token-list',
  tokens: liveTokens(me, hub.world).map(shownToken),
});

export const activityList = (me: Account): Frame => ({
  type: 'ai-activity',
  entries: aiOf(me).activity,
});

export const draftList = (me: Account): Frame => ({
  type: 'ai-drafts',
  drafts: aiOf(me).drafts,
});

export const permissionList = (me: Account): Frame => ({
  type: 'ai-permissions',
  permissions: [...aiOf(me).permissions.values()]
    .filter((p) => me.friends.has(p.fromUserId))
    .map(({ waiting, ...permission }) => ({ ...permission, held: waiting.length })),
});

const REACH = { pending: 'asked', allowed: 'can_message', off: 'turned_off', declined: 'declined' } as const;

export function reachOf(owner: Account, friend: Account): AiReachStatus {
  const given = aiOf(friend).permissions.get(owner.id);
  if (given) return REACH[given.state];
  return friend.profile.aiAllowAll ? 'can_message' : 'ask';
}

/** Whether this person's own AI can write to each friend. */
export const reachList = (me: Account, hub: Hub): Frame => ({
  type: 'ai-reach',
  friends: [...me.friends].flatMap((userId) => {
    const friend = hub.world.accounts.get(userId);
    return friend ? [{ userId, status: reachOf(me, friend) }] : [];
  }),
});

export const tell = (me: Account, list: (me: Account, hub: Hub) => Frame, hub: Hub): void =>
  hub.push([me.id], () => list(me, hub));

export function setPermission(me: Account, permission: Permission, hub: Hub): void {
  aiOf(me).permissions.set(permission.fromUserId, permission);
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

const MAX_ACTIVITY = 200;

/** Adds an entry to the owner's activity list; repeating the last action only raises its count. */
export function record(owner: Account, token: AiToken, kind: AiActivityKind, target: string, hub: Hub): void {
  const state = aiOf(owner);
  const at = hub.world.now();
  token.lastUsedAt = at;
  const [last, ...older] = state.activity;
  const again = last?.tokenId === token.id && last.kind === kind && last.target === target;
  const entry = again
    ? { ...last, count: last.count + 1, at }
    : { id: newId(), tokenId: token.id, tokenName: token.name, kind, target, count: 1, at };
  state.activity = [entry, ...(again ? older : state.activity)].slice(0, MAX_ACTIVITY);
  tell(owner, activityList, hub);
  tell(owner, tokenList, hub);
}
