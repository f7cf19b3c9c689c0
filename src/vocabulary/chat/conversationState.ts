// How messages, edits, pins and read marks change the state of a conversation. Every function returns the same object
// when nothing changed.
import type { Community } from '../community/communities';
import { pruneWhere, withKey, withoutKey } from '../maps';
import type { ChatMessage, Mention } from './messages';
import type { Counts } from './unread';

interface EditFrame {
  readonly messageId: string;
  readonly body: string;
  readonly editedAt: number;
  readonly fullLen?: number | null;
  readonly mentions?: readonly Mention[];
  readonly mentionsAdded?: readonly Mention[];
}

export function clampMentionUnread(unread: Counts, mentions: Counts): Counts {
  const cap = (count: number, key: string) => Math.min(count, unread.get(key) ?? 0);
  const entries = [...mentions];
  if (entries.every(([key, count]) => cap(count, key) === count)) return mentions;
  return new Map(entries.map(([key, count]) => [key, cap(count, key)] as const).filter(([, n]) => n > 0));
}

const names = (mentions: readonly Mention[] | undefined, userId: string): boolean =>
  mentions?.some((m) => m.kind !== 'bot' && m.userId === userId) ?? false;

/** A reply to the person's own message counts as a mention, too. */
export const isMentionOf = (
  message: Pick<ChatMessage, 'fromUserId' | 'mentions' | 'replyTo'>,
  myId: string | undefined,
): boolean =>
  !!myId &&
  message.fromUserId !== myId &&
  (names(message.mentions, myId) || message.replyTo?.fromUserId === myId);

export const editPingsMe = (
  edit: Pick<EditFrame, 'mentionsAdded'>,
  authorId: string | undefined,
  myId: string | undefined,
): boolean => !!myId && authorId !== myId && names(edit.mentionsAdded, myId);

function withMentionCount(counts: Counts, key: string, count: number): Counts {
  if ((counts.get(key) ?? 0) === count) return counts;
  return count > 0 ? withKey(counts, key, count) : withoutKey(counts, key);
}

/** Applies a count from the server only when it is lower than ours. */
export const lowerCount = (counts: Counts, key: string, count: number | undefined): Counts =>
  count === undefined || count >= (counts.get(key) ?? 0) ? counts : withMentionCount(counts, key, count);

/** The unread counts that remain after another of my devices has read the conversation. */
export function badgesAfterRead(answer: { readonly unread?: number; readonly mentionUnread?: number }): {
  unread: number;
  mention: number;
} {
  const unread = answer.unread ?? 0;
  return { unread, mention: Math.min(answer.mentionUnread ?? unread, unread) };
}

export function applyEditedFrame(message: ChatMessage, edit: EditFrame): ChatMessage {
  const { fullLen: _, mentions: before, ...rest } = message;
  const mentions = edit.mentions ?? before;
  return {
    ...rest,
    body: edit.body,
    editedAt: edit.editedAt,
    ...(edit.fullLen == null ? {} : { fullLen: edit.fullLen }),
    ...(mentions && mentions.length > 0 ? { mentions } : {}),
  };
}

export function applyPinnedDelta(
  messages: readonly ChatMessage[] | undefined,
  messageId: string,
  pinned: boolean,
  pinnedAt?: number,
  pinnedBy?: string,
): readonly ChatMessage[] | undefined {
  const index = messages?.findIndex((m) => m.id === messageId) ?? -1;
  const message = messages?.[index];
  if (!messages || !message) return messages;
  const unchanged = pinned
    ? message.pinnedAt === pinnedAt && message.pinnedBy === pinnedBy
    : message.pinnedAt === undefined;
  if (unchanged) return messages;
  const { pinnedAt: _at, pinnedBy: _by, ...bare } = message;
  return messages.with(
    index,
    pinned
      ? { ...bare, ...(pinnedAt === undefined ? {} : { pinnedAt }), ...(pinnedBy ? { pinnedBy } : {}) }
      : bare,
  );
}

/** `loaded` is the message with its new pin. Without it, the list stays as it is until the server sends it again. */
export function applyPinsListDelta(
  pins: readonly ChatMessage[],
  messageId: string,
  pinned: boolean,
  loaded?: ChatMessage,
): readonly ChatMessage[] {
  const listed = pins.find((m) => m.id === messageId);
  const others = () => pins.filter((m) => m.id !== messageId);
  if (!pinned) return listed ? others() : pins;
  if (!loaded) return pins;
  if (listed && listed.pinnedAt === loaded.pinnedAt && listed.pinnedBy === loaded.pinnedBy) return pins;
  return [...others(), loaded].sort((a, b) => (b.pinnedAt ?? 0) - (a.pinnedAt ?? 0));
}

interface PeekAnswer {
  readonly valid?: boolean;
  readonly reason?: string;
  readonly communityId?: string;
  readonly lockedUntil?: number;
}

/** Drops cached previews of invites to a lost community: they don't know that a removed member is locked out. */
export const withoutMemberPreviews = <P extends PeekAnswer>(
  previews: ReadonlyMap<string, P>,
  isLost: (communityId: string) => boolean,
): ReadonlyMap<string, P> =>
  pruneWhere(
    previews,
    ({ valid, reason, communityId }) =>
      (valid || reason === 'already-member') && communityId !== undefined && isLost(communityId),
  );

export const lockoutAnswerExpired = ({ reason, lockedUntil }: PeekAnswer, now: number): boolean =>
  reason === 'locked-out' && lockedUntil !== undefined && lockedUntil <= now;

/** Changes whenever the rights that decide which events I may see change. */
export function eventAudienceKey({
  channels,
  myPerms,
}: {
  readonly channels: readonly { readonly id: string }[];
  readonly myPerms: Community['myPerms'];
}): string {
  const ids = [...new Set([...channels.map((c) => c.id), ...myPerms.channels.keys()])].sort();
  const masks = ids.map((id) => `${id}:${myPerms.channels.get(id) ?? '-'}`);
  return [myPerms.community, myPerms.authority ?? '', ...masks].join('|');
}
