// The rows of the Messages list, made from the server's list and from what this device has loaded.
import type { DmCallState } from '../../../calls/callInvites';
import { compareText } from '../../../platform/locale';
import { type CallEvent, callRowView } from '../../../vocabulary/callRows';
import type { ChatMessage } from '../../../vocabulary/chat/messages';
import { type PendingRows, type PendingSend, pendingRowStatus } from '../../../vocabulary/chat/pendingRows';
import { dmRowPreview, groupRowPreview, previewKindOf, rowPreview } from '../../../vocabulary/chat/previews';
import { groupLabel } from '../../../vocabulary/people/names';
import type { ConversationSummary, Friend, Group } from '../../../vocabulary/people/people';

/** Preview of a secret message that has no text to show. */
const SECRET_PREVIEW = 'Secret message';

interface SecretMessage {
  readonly body: string;
  readonly fromUserId: string;
  readonly secretRow: { readonly state: string; readonly kind?: string };
}

export interface SecretConversations {
  /** By the other person's id, latest activity first. */
  readonly threads: readonly {
    readonly id: string;
    readonly lastActivityTs: number;
    readonly unread: number;
  }[];
  /** The loaded messages, oldest first, by the other person's id. */
  readonly byPeer: ReadonlyMap<string, { readonly messages: readonly SecretMessage[] }>;
}

/** All conversations of one kind, by id. */
interface Chats {
  /** No entry: use the preview from the server's list. Null: no text may be shown. */
  readonly newest: ReadonlyMap<string, ChatMessage | null>;
  readonly unsent: PendingRows;
  readonly unread: ReadonlyMap<string, number>;
  readonly mentionUnread: ReadonlyMap<string, number>;
}

export interface ConversationListInput {
  readonly selfId: string;
  readonly friends: readonly Friend[];
  readonly dms: Chats;
  readonly dmCalls: ReadonlyMap<string, DmCallState>;
  /** Past calls with each friend, oldest first. */
  readonly callEvents: ReadonlyMap<string, readonly CallEvent[]>;
  readonly groups: Chats & {
    readonly all: ReadonlyMap<string, Group>;
    /** User ids in each group's call. */
    readonly calls: ReadonlyMap<string, readonly string[]>;
  };
  /** The server's list; null until it first arrives. */
  readonly summaries: readonly ConversationSummary[] | null;
  readonly blockedIds: ReadonlySet<string>;
  /** Absent while secret chats are off. */
  readonly secret?: SecretConversations | undefined;
}

interface RowBase {
  /** The friend's user id or the group's id. */
  readonly id: string;
  readonly title: string;
  /** Time of the last activity; 0 if unknown. */
  readonly lastTs: number;
  readonly preview: string;
  readonly unread: number;
  readonly mentionUnread: number;
}

interface DmRow extends RowBase {
  readonly kind: 'dm';
  readonly friend: Friend;
  readonly live: { readonly roomId: string; readonly participants: number } | null;
}

interface GroupRow extends RowBase {
  readonly kind: 'group';
  readonly group: Group;
  readonly live: { readonly participants: number } | null;
}

interface SecretRow extends RowBase {
  readonly kind: 'secret';
  readonly friend: Friend;
  readonly live: null;
}

/** A friend may have both a direct and a secret conversation, so only `kind` and `id` together identify a row. */
export type ConversationRow = DmRow | GroupRow | SecretRow;

export const conversationRowKey = ({ kind, id }: ConversationRow): string => `${kind}:${id}`;

function weight({ live, lastTs, unread }: ConversationRow): number {
  if (live) return Number.MAX_SAFE_INTEGER;
  if (lastTs > 0) return lastTs;
  return unread > 0 ? 1 : 0;
}

const compareRows = (a: ConversationRow, b: ConversationRow): number =>
  weight(b) - weight(a) ||
  compareText(a.title, b.title) ||
  Number(b.kind === 'secret') - Number(a.kind === 'secret');

function secretPreview(messages: readonly SecretMessage[] | undefined, selfId: string): string {
  const shown = messages?.findLast(
    ({ body, secretRow }) => secretRow.state === 'ok' && secretRow.kind !== 'control' && body.trim() !== '',
  );
  if (!shown) return SECRET_PREVIEW;
  return rowPreview(shown.body, 'text', shown.fromUserId === selfId ? 'You' : undefined);
}

/** The last message that the server has neither stored nor refused yet. */
const waitingIn = ({ unsent }: Chats, id: string) =>
  unsent.get(id)?.findLast((send) => pendingRowStatus(send) === 'sending');

/** In its conversation, a waiting message stands below all others, whatever the clocks say. */
const withWaiting = (row: ConversationRow, { body, queuedAt }: PendingSend): ConversationRow => ({
  ...row,
  lastTs: Math.max(row.lastTs, queuedAt),
  // Without a text, it can only have been sent for its attachments.
  preview: row.live ? row.preview : rowPreview(body, previewKindOf(body, true), 'You'),
});

const listOf = (newest: ChatMessage | null | undefined) => (newest ? [newest] : undefined);

const textOf = (summary: ConversationSummary | undefined, newest: ChatMessage | null | undefined) =>
  newest === undefined ? summary?.lastMessage : undefined;

const sameItems = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((item, i) => Object.is(item, b[i]));

interface Made {
  /** All values that the row was made from. */
  readonly sources: readonly unknown[];
  readonly row: ConversationRow;
}

/**
 * Returns a function that builds the list again and again. A row whose sources are unchanged stays the same object, so
 * that a new message builds and renders only one row.
 */
export function conversationListBuilder(): (input: ConversationListInput) => readonly ConversationRow[] {
  let made: ReadonlyMap<string, Made> = new Map();
  let list: readonly ConversationRow[] = [];

  return (input) => {
    const { selfId, friends, groups, secret } = input;
    const before = made;
    const next = new Map<string, Made>();
    const friendById = new Map(friends.map((friend) => [friend.userId, friend]));

    const add = (
      key: string,
      madeFrom: readonly unknown[],
      waiting: PendingSend | undefined,
      make: () => ConversationRow,
    ) => {
      if (next.has(key)) return;
      const known = before.get(key);
      const sources = [...madeFrom, waiting];
      if (known && sameItems(known.sources, sources)) next.set(key, known);
      else next.set(key, { sources, row: waiting ? withWaiting(make(), waiting) : make() });
    };

    const addDm = (friend: Friend, summary?: ConversationSummary) => {
      const id = friend.userId;
      const newest = input.dms.newest.get(id);
      const unread = input.dms.unread.get(id) ?? 0;
      const mentionUnread = input.dms.mentionUnread.get(id) ?? 0;
      const call = input.dmCalls.get(id);
      const lastCall = input.callEvents.get(id)?.at(-1);
      const writtenAt = Math.max(summary?.lastActivityTs ?? 0, newest?.ts ?? 0);
      const calledAt = lastCall?.ts ?? 0;
      const preview = () =>
        // If nobody has written since, the server's time of the last activity is that of the call.
        lastCall && calledAt >= writtenAt
          ? callRowView(lastCall, selfId).label
          : dmRowPreview(listOf(newest), selfId, unread, textOf(summary, newest), true);
      const sources = [selfId, friend, summary, newest, unread, mentionUnread, call, lastCall];
      add(`dm:${id}`, sources, waitingIn(input.dms, id), () => ({
        kind: 'dm',
        id,
        title: friend.displayName,
        friend,
        lastTs: Math.max(writtenAt, calledAt),
        live: call ? { roomId: call.roomId, participants: call.participantIds.length } : null,
        preview: call ? 'In a call' : preview(),
        unread,
        mentionUnread,
      }));
    };

    const addGroup = (group: Group, summary?: ConversationSummary) => {
      const { id } = group;
      const newest = groups.newest.get(id);
      const unread = groups.unread.get(id) ?? 0;
      const mentionUnread = groups.mentionUnread.get(id) ?? 0;
      const participants = groups.calls.get(id)?.length ?? 0;
      const { blockedIds } = input;
      const friendName = friendById.get((newest ?? summary?.lastMessage)?.fromUserId ?? '')?.displayName;
      const counts = [unread, mentionUnread, participants];
      const sources = [selfId, group, summary, newest, ...counts, blockedIds, friendName];
      add(`group:${id}`, sources, waitingIn(groups, id), () => ({
        kind: 'group',
        id,
        title: groupLabel(group, selfId),
        group,
        lastTs: Math.max(summary?.lastActivityTs ?? 0, newest?.ts ?? 0),
        live: participants > 0 ? { participants } : null,
        preview:
          participants > 0
            ? `${participants} in call`
            : groupRowPreview(
                group,
                listOf(newest),
                selfId,
                textOf(summary, newest),
                blockedIds,
                true,
                friendName,
              ),
        unread,
        mentionUnread,
      }));
    };

    for (const summary of input.summaries ?? []) {
      const friend = summary.kind === 'dm' ? friendById.get(summary.id) : undefined;
      const group = summary.kind === 'dm' ? undefined : groups.all.get(summary.id);
      if (friend) addDm(friend, summary);
      else if (group) addGroup(group, summary);
    }

    for (const { id, lastActivityTs, unread } of secret?.threads ?? []) {
      const friend = friendById.get(id);
      if (!friend) continue;
      const messages = secret?.byPeer.get(id)?.messages;
      add(`secret:${id}`, [selfId, friend, lastActivityTs, unread, messages], undefined, () => ({
        kind: 'secret',
        id,
        title: friend.displayName,
        friend,
        lastTs: lastActivityTs,
        live: null,
        preview: secretPreview(messages, selfId),
        unread,
        mentionUnread: 0,
      }));
    }

    for (const friend of friends) {
      const id = friend.userId;
      const { dms, dmCalls, callEvents } = input;
      const isActive = dms.newest.get(id) || waitingIn(dms, id) || dms.unread.get(id) || dmCalls.has(id);
      if (isActive || callEvents.get(id)?.length) addDm(friend);
    }
    for (const group of groups.all.values()) addGroup(group);

    made = next;
    const rows = Array.from(next.values(), ({ row }) => row).sort(compareRows);
    if (!sameItems(rows, list)) list = rows;
    return list;
  };
}

/** Builds the list once, without reusing rows. */
export const buildConversationList = (input: ConversationListInput): readonly ConversationRow[] =>
  conversationListBuilder()(input);
