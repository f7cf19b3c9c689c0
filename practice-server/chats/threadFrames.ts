import type { NotificationTag } from '../../src/account/notifications/notificationTags';
import type { ForwardRecord } from '../../src/vocabulary/chat/messages';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { previewBody, previewKindOfMessage, previewLine } from '../../src/vocabulary/chat/previews';
import { MAX_LONG_TEXT_LEN } from '../../src/vocabulary/limits';
import type { FrameHandler, FrameHandlers } from '../concern';
import { number, text } from '../fields';
import type { Hub } from '../hub';
import { newId } from '../ids';
import { claimMedia } from '../media/attachments';
import { releaseMedia } from '../media/mediaRecords';
import { type Account, bothShare, handleOf } from '../people/accounts';
import { pushNews, pushRead } from '../people/pushMessages';
import type { World } from '../world';
import { findBot } from './botCatalogue';
import { shelfOf } from './chatRecords';
import {
  append,
  asSent,
  find,
  page,
  react,
  readMentions,
  remove,
  replace,
  replyRecord,
  type StoredMessage,
  type Thread,
  type TimeSpan,
  unreadOf,
} from './threads';

/** A conversation as one person finds it, with what that person may do there. */
export interface Place {
  readonly kind: ThreadKind;
  readonly thread: Thread;
  /** "dm:", "group:" or "chan:" with the id, as the asking person writes it. */
  readonly ref: string;
  /** Absent for a direct conversation. */
  readonly title?: string;
  readonly audience: readonly string[];
  /** The fields by which frames to this reader name the conversation. */
  names(readerId: string): Record<string, string>;
  /** The tag of the notifications by which this reader's phones tell of new messages. */
  tagFor(readerId: string): NotificationTag;
  /** The title of the notification of a new message; undefined if this reader gets none. */
  headline(message: StoredMessage, readerId: string): string | undefined;
  /** The same fields as messages carry them; they don't differ by reader. */
  readonly messageFields: Record<string, string>;
  readonly may: {
    readonly post: boolean;
    readonly attach: boolean;
    readonly react: boolean;
    readonly pin: boolean;
    readonly moderate: boolean;
  };
}

/** What differs between direct messages, groups and channels. */
export interface ThreadKind {
  readonly prefix: 'dm' | 'group' | 'channel';
  /** The type of the frame that carries a new message. */
  readonly messageType: string;
  readonly deleteType: string;
  /** The start of a reference, and the field that names the conversation in frames. */
  readonly refPrefix: string;
  readonly refField: string;
  /** The conversation that a frame names, if this person may read it. */
  locate(me: Account, frame: Frame, hub: Hub): Place | undefined;
  /** Every conversation of this kind that the person has, by the id a frame would name. */
  idsOf(me: Account, hub: Hub): Iterable<string>;
  /** Tells these others how far somebody has read. */
  onRead(place: Place, me: Account, others: readonly string[], upToTs: number, hub: Hub): void;
  onPosted?(place: Place, message: StoredMessage, hub: Hub): void;
  historyExtras(place: Place, readerId: string, hub: Hub, span: TimeSpan): Record<string, unknown>;
}

/** Whether two people tell one another how far they have read. */
export const shareReads = (one: string, other: string, { accounts }: World): boolean =>
  bothShare('readReceipts', accounts.get(one), accounts.get(other));

/** How far somebody has read, if the reader may know. */
export function readOf(thread: Thread, userId: string, readerId: string, world: World) {
  const read = thread.reads.get(userId);
  return read && !read.unseen && shareReads(userId, readerId, world) ? read : undefined;
}

/** In groups and channels everybody sees how far each member has read. */
export const memberReads: Pick<ThreadKind, 'onRead' | 'historyExtras'> = {
  onRead(place, me, others, upToTs, hub) {
    const type = `${place.kind.prefix}-receipt`;
    hub.push(others, { type, ...place.names(me.id), userId: me.id, upToTs });
  },
  historyExtras: ({ thread }, readerId, { world }) => ({
    reads: [...thread.reads.keys()].flatMap((userId) => {
      const read = readOf(thread, userId, readerId, world);
      return read ? [{ userId, upToTs: read.upTo }] : [];
    }),
  }),
};

/** Stores a message and sends it to everybody in the conversation. */
export function post(place: Place, message: Omit<StoredMessage, 'id' | 'ts'>, hub: Hub): StoredMessage {
  const { kind, thread, messageFields, audience } = place;
  const stored = append(thread, { ...messageFields, ...message, id: newId() }, hub.world.now());
  for (const id of audience) {
    const reader = hub.world.accounts.get(id);
    if (reader) shelfOf(reader).hidden.delete(place.names(id)[kind.refField] ?? '');
  }
  const { clientNonce, fromUserId } = stored;
  const shown = asSent(stored);
  hub.push(audience, (reader) => ({
    type: kind.messageType,
    message: clientNonce && reader === fromUserId ? { ...shown, clientNonce } : shown,
  }));
  notify(place, stored, hub);
  kind.onPosted?.(place, stored, hub);
  return stored;
}

/** Sends push messages about a new message. */
function notify(place: Place, message: StoredMessage, hub: Hub): void {
  const { world } = hub;
  const { fromUserId } = message;
  const author = world.accounts.get(fromUserId)?.displayName ?? findBot(fromUserId)?.name;
  const previewed = previewKindOfMessage(message);
  // The title of a direct conversation names the author already.
  const isDirect = place.kind.prefix === 'dm';
  const body = isDirect ? previewBody(message.body, previewed) : previewLine(message.body, previewed, author);
  for (const id of place.audience) {
    if (id === fromUserId || world.accounts.get(id)?.blocked.has(fromUserId)) continue;
    const title = place.headline(message, id);
    if (title) pushNews(id, { tag: place.tagFor(id), title, body }, hub);
  }
}

export function threadFrames(kind: ThreadKind): FrameHandlers {
  const { prefix } = kind;

  const withPlace =
    (act: (place: Place, me: Account, frame: Frame, hub: Hub) => Frame | undefined): FrameHandler =>
    (from, frame, hub) => {
      const place = kind.locate(from.account, frame, hub);
      const answer = place && act(place, from.account, frame, hub);
      if (answer) from.send(answer);
    };

  const send: FrameHandler = (from, frame, hub) => {
    const me = from.account;
    const clientNonce = text(frame, 'clientNonce');
    const refuse = (reason: string) => {
      const to = prefix === 'dm' ? { toUserId: text(frame, 'toUserId') } : {};
      from.send({ type: `${prefix}-rejected`, ...to, clientNonce, reason });
    };
    const place = kind.locate(me, frame, hub);
    if (!place) return refuse(prefix === 'dm' ? 'not-friends' : 'not-member');
    const { thread, may } = place;
    if (!may.post) return refuse(prefix === 'dm' ? 'not-friends' : 'no-permission');
    const forwardedFrom = frame.forwardOf ? readForward(me, frame.forwardOf, hub) : undefined;
    if (frame.forwardOf && !forwardedFrom) return refuse('forward-unavailable');
    const body = text(frame, 'body');
    const media = claimMedia(place, from, frame, hub);
    if (!media) return refuse('bad-attachments');
    const { attachments } = media;
    if (body.length > MAX_LONG_TEXT_LEN) return refuse('too-long');
    if (!body.trim() && !attachments.length) return refuse('empty');
    const mentions = readMentions(frame.mentions);
    const replyTo = replyRecord(thread, text(frame, 'replyToId'));
    const posted = post(
      place,
      {
        fromUserId: me.id,
        body,
        ...(clientNonce ? { clientNonce } : {}),
        ...(mentions.length ? { mentions } : {}),
        ...(replyTo ? { replyTo } : {}),
        ...(forwardedFrom ? { forwardedFrom } : {}),
        ...(attachments.length ? { attachments } : {}),
      },
      hub,
    );
    media.settle(posted);
  };

  return {
    [`${prefix}-send`]: send,
    [`${prefix}-history-req`]: withPlace((place, me, frame, hub) => {
      const before = number(frame, 'before');
      const aroundId = text(frame, 'aroundId') || undefined;
      const { messages, hasMore, hasMoreNewer, span } = page(place.thread, { before, aroundId });
      return {
        type: `${prefix}-history`,
        ...place.names(me.id),
        messages: messages.map(asSent),
        hasMore,
        ...(before === undefined ? {} : { before }),
        ...(aroundId ? { aroundId, hasMoreNewer } : {}),
        ...kind.historyExtras(place, me.id, hub, span),
      };
    }),
    [`${prefix}-edit`]: withPlace((place, me, frame, hub) => {
      const messageId = text(frame, 'messageId');
      const message = find(place.thread, messageId);
      const refusal = (reason: string) => ({
        type: 'message-edit-rejected',
        messageId,
        ref: place.ref,
        reason,
      });
      const body = text(frame, 'newBody');
      if (!message || message.fromUserId !== me.id || !place.may.post) return refusal('not-allowed');
      if (body.length > MAX_LONG_TEXT_LEN) return refusal('too-long');
      if (!body.trim() && !message.attachments) return refusal('empty');
      const base = number(frame, 'baseEditedAt');
      if (base !== undefined && base < (message.editedAt ?? 0)) return refusal('stale');
      const mentions = readMentions(frame.mentions);
      const had = new Set(message.mentions?.map((m) => m.userId));
      const mentionsAdded = mentions.filter((m) => !had.has(m.userId));
      const { mentions: _old, ...rest } = message;
      const editedAt = Math.max(hub.world.now(), (message.editedAt ?? 0) + 1);
      const edited = { ...rest, body, editedAt, ...(mentions.length ? { mentions } : {}) };
      replace(place.thread, edited);
      const shown = asSent(edited);
      hub.push(place.audience, (reader) => ({
        type: `${prefix}-edited`,
        ...(prefix === 'dm' ? { fromUserId: me.id } : place.names(reader)),
        messageId,
        body: shown.body,
        editedAt,
        ...(shown.fullLen ? { fullLen: shown.fullLen } : {}),
        mentions,
        mentionsAdded,
        ...(reader === me.id
          ? {}
          : { mentionUnread: unreadOf(place.thread, hub.world.accounts.get(reader)!).mentionUnread }),
      }));
      return undefined;
    }),
    [kind.deleteType]: withPlace((place, me, frame, hub) => {
      const messageId = text(frame, 'messageId');
      const message = find(place.thread, messageId);
      if (!message || (message.fromUserId !== me.id && !place.may.moderate)) return undefined;
      remove(place.thread, messageId);
      const mediaIds = releaseMedia([message], hub.world);
      const type = `${prefix}-deleted`;
      hub.push(place.audience, (reader) => ({
        type,
        ...(prefix === 'dm' ? { fromUserId: message.fromUserId } : place.names(reader)),
        messageId,
        ...(mediaIds.length ? { mediaIds } : {}),
      }));
      return undefined;
    }),
    [`${prefix}-react`]: withPlace((place, me, frame, hub) => {
      const emoji = text(frame, 'emoji');
      const change = { messageId: text(frame, 'messageId'), userId: me.id, emoji, add: frame.add === true };
      if (!place.may.react || !emoji || emoji.length > 32 || !react(place.thread, change)) return undefined;
      hub.push(place.audience, (reader) => ({
        type: `${prefix}-reaction`,
        ...(prefix === 'dm' ? {} : place.names(reader)),
        ...change,
      }));
      return undefined;
    }),
    [`${prefix}-pin`]: withPlace((place, me, frame, hub) => {
      const message = find(place.thread, text(frame, 'messageId'));
      if (!message || !place.may.pin) return undefined;
      const pinned = frame.pinned === true;
      const { pinnedAt: _at, pinnedBy: _by, ...rest } = message;
      const pinnedAt = hub.world.now();
      replace(place.thread, pinned ? { ...rest, pinnedAt, pinnedBy: me.id } : rest);
      hub.push(place.audience, (reader) => ({
        type: `${prefix}-pinned`,
        ...place.names(reader),
        messageId: message.id,
        userId: me.id,
        pinned,
        ...(pinned ? { pinnedAt } : {}),
      }));
      return undefined;
    }),
    [`${prefix}-pins-req`]: withPlace((place, me) => {
      const pins = place.thread.messages.filter((m) => m.pinnedAt).sort((a, b) => b.pinnedAt! - a.pinnedAt!);
      const messages = pins.map(asSent);
      return { type: `${prefix}-pins`, ...place.names(me.id), messages };
    }),
    [`${prefix}-typing`]: withPlace((place, me, frame, hub) => {
      if (!place.may.post) return undefined;
      const others = place.audience.filter((id) => id !== me.id);
      hub.push(others, (reader) => ({
        type: `${prefix}-typing`,
        ...(prefix === 'dm' ? {} : place.names(reader)),
        fromUserId: me.id,
        isTyping: frame.isTyping === true,
      }));
      return undefined;
    }),
    [`${prefix}-read`]: (from, frame, hub) => {
      const me = from.account;
      const place = kind.locate(me, frame, hub);
      const upToTs = Math.min(number(frame, 'upToTs') ?? 0, place?.thread.messages.at(-1)?.ts ?? 0);
      if (!place || upToTs <= (place.thread.reads.get(me.id)?.upTo ?? 0)) return;
      place.thread.reads.set(me.id, { upTo: upToTs, at: hub.world.now() });
      const { [kind.refField]: id, ...outer } = place.names(me.id);
      const left = unreadOf(place.thread, me);
      hub.pushOthers(from, { type: 'read-elsewhere', kind: prefix, id, ...outer, upToTs, ...left });
      if (!left.unread) pushRead(me.id, place.tagFor(me.id), hub);
      const others = place.audience.filter((other) => other !== me.id && shareReads(me.id, other, hub.world));
      kind.onRead(place, me, others, upToTs, hub);
    },
  };
}

/** Names the source of a forwarded message, if the sender may read it. */
function readForward(me: Account, value: unknown, hub: Hub): ForwardRecord | undefined {
  const { ref, messageId } = (value ?? {}) as { ref?: unknown; messageId?: unknown };
  if (typeof ref !== 'string' || typeof messageId !== 'string') return undefined;
  const source = locateRef(me, ref, hub);
  const message = source && find(source.thread, messageId);
  if (!message) return undefined;
  const sourceKind = source.kind.prefix;
  const sourceName = source.title ? { sourceName: source.title } : {};
  if (message.fromKind === 'bot') {
    const authorName = findBot(message.fromUserId)?.name ?? 'Someone';
    return { authorName, authorKind: 'bot', sourceKind, ...sourceName };
  }
  const author = hub.world.accounts.get(message.fromUserId);
  return {
    authorName: author?.displayName ?? 'Someone',
    ...(author ? { authorHandle: handleOf(author) } : {}),
    sourceKind,
    ...sourceName,
  };
}

const kinds = new Map<string, ThreadKind>();

/** Registers a kind, so that `locateRef` finds references to it. */
export function registerKind(kind: ThreadKind): ThreadKind {
  kinds.set(kind.refPrefix, kind);
  return kind;
}

const locateId = (kind: ThreadKind, me: Account, id: string, hub: Hub): Place | undefined =>
  kind.locate(me, { type: '', [kind.refField]: id }, hub);

/** The conversation behind a reference such as "group:…", if this person may read it. */
export function locateRef(me: Account, ref: string, hub: Hub): Place | undefined {
  const cut = ref.indexOf(':');
  const kind = kinds.get(ref.slice(0, cut));
  return kind && locateId(kind, me, ref.slice(cut + 1), hub);
}

/** Returns a function that finds the same conversation as another person sees it, if that person may read it. */
export function samePlace({ kind, thread, names }: Place) {
  return (reader: Account, hub: Hub): Place | undefined => {
    const place = locateId(kind, reader, names(reader.id)[kind.refField] ?? '', hub);
    return place?.thread === thread ? place : undefined;
  };
}

/** Every conversation that this person may read. */
export const placesOf = (me: Account, hub: Hub): Place[] =>
  [...kinds.values()].flatMap((kind) =>
    [...kind.idsOf(me, hub)].flatMap((id) => locateId(kind, me, id, hub) ?? []),
  );
