// How the screens order, filter and name what concerns AIs.
import { compareText } from '../../platform/locale';
import { type AiReachStatus, aiReachStatusText } from '../../vocabulary/aiTexts';
import type { Community } from '../../vocabulary/community/communities';
import { hasPerm, PERM, resolveMask } from '../../vocabulary/community/permissions';
import { groupLabel } from '../../vocabulary/people/names';
import type { Friend, Group } from '../../vocabulary/people/people';
import type {
  AiAskResult,
  AiDraft,
  AiDraftNotice,
  AiPermission,
  ConversationTarget,
  PlaceTarget,
} from './records';

const AI_DRAFT_NOTICE_MS = 10_000;

export interface AiReachRowView {
  readonly text: string;
  readonly refused: boolean;
  readonly canAsk: boolean;
}

/** A friend's answer is shown only while the server lists them as "ask". */
export function aiReachRowView(status: string, result: AiAskResult | null | undefined): AiReachRowView {
  const isOpen = status === 'ask';
  const answer = isOpen ? result : undefined;
  const refused = answer?.outcome === 'refused';
  return {
    text: answer?.message || aiReachStatusText(status),
    refused,
    canAsk: isOpen && !(refused && answer.final),
  };
}

const AI_REACH_ORDER: ReadonlyMap<string, number> = new Map<AiReachStatus, number>([
  ['can_message', 0],
  ['asked', 1],
  ['ask', 2],
  ['needs_update', 3],
  ['turned_off', 4],
  ['declined', 5],
]);

const reachOrder = (status: string) => AI_REACH_ORDER.get(status) ?? 99;

interface ReachRow {
  readonly status: string;
  readonly name: string;
}

export const aiReachCompare = (a: ReachRow, b: ReachRow): number =>
  reachOrder(a.status) - reachOrder(b.status) || compareText(a.name, b.name);

type Permissions = readonly AiPermission[] | null;

export const pendingAiRequestFrom = (permissions: Permissions, userId: string): AiPermission | null =>
  permissions?.find((p) => p.fromUserId === userId && p.state === 'pending') ?? null;

/** The friends' AIs that the person has decided about. */
export const aiPrivacyEntries = (permissions: Permissions): readonly AiPermission[] | null =>
  permissions?.filter(({ state }) => state === 'allowed' || state === 'off' || state === 'declined') ?? null;

/** Tells the server which state of the permission a decision was made on. */
export const aiPermissionVersion = ({ state, requestedAt, decidedAt }: AiPermission): number =>
  state === 'pending' ? requestedAt : (decidedAt ?? -1);

function conversationId(target: ConversationTarget): string {
  switch (target.kind) {
    case 'dm':
      return target.userId;
    case 'group':
      return target.groupId;
    case 'channel':
      return target.channelId;
  }
}

export const isSameConversation = (a: ConversationTarget, b: ConversationTarget): boolean =>
  a.kind === b.kind && conversationId(a) === conversationId(b);

export const aiDraftsFor = (
  drafts: readonly AiDraft[] | null,
  target: ConversationTarget,
): readonly AiDraft[] => drafts?.filter((draft) => isSameConversation(draft.target, target)) ?? [];

export const aiDraftNoticeFresh = (notice: AiDraftNotice | null, now: number): boolean =>
  notice !== null && now - notice.at < AI_DRAFT_NOTICE_MS;

export const aiPlaceKey = (target: ConversationTarget): string =>
  `${target.kind === 'group' ? 'g' : 'c'}:${conversationId(target)}`;

export interface AiPlaceChoice {
  readonly ref: PlaceTarget;
  readonly name: string;
  /** Whether the owner or a manager lets members' AIs post there. */
  readonly allowsAi: boolean;
}

type Groups = ReadonlyMap<string, Group>;
type Communities = ReadonlyMap<string, Community>;

const channelTitle = (community: Community, channel: { readonly name: string }): string =>
  `${community.name} / #${channel.name}`;

/** Every group, and every channel that the person can post in. */
export function aiPlaceChoices(
  groups: Groups,
  communities: Communities,
  selfId: string | null,
): readonly AiPlaceChoice[] {
  const choices: AiPlaceChoice[] = [...groups].map(([groupId, group]) => ({
    ref: { kind: 'group', groupId },
    name: groupLabel(group, selfId),
    allowsAi: group.aiPosts === true,
  }));
  for (const [communityId, community] of communities) {
    for (const channel of community.channels) {
      const mask = resolveMask(community.myPerms, channel.id);
      if (channel.kind !== 'text' || !hasPerm(mask, PERM.VIEW | PERM.POST)) continue;
      choices.push({
        ref: { kind: 'channel', communityId, channelId: channel.id },
        name: channelTitle(community, channel),
        allowsAi: channel.aiPosts === true,
      });
    }
  }
  return choices.sort((a, b) => compareText(a.name, b.name));
}

/** The name of the conversation that a draft is for. */
export function aiDraftWhere(
  { target }: AiDraft,
  friends: readonly Friend[],
  groups: Groups,
  communities: Communities,
  selfId: string | null,
): string {
  switch (target.kind) {
    case 'dm':
      return friends.find(({ userId }) => userId === target.userId)?.displayName ?? 'a friend';
    case 'group': {
      const group = groups.get(target.groupId);
      return group ? groupLabel(group, selfId) : 'a group';
    }
    case 'channel': {
      const community = communities.get(target.communityId);
      const channel = community?.channels.find(({ id }) => id === target.channelId);
      return community && channel ? channelTitle(community, channel) : 'a channel';
    }
  }
}
