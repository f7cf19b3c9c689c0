import { MAX_LONG_TEXT_LEN } from '../src/vocabulary/limits';
import type { ForwardRecord } from '../src/vocabulary/messages';
import type { Frame } from '../src/vocabulary/outbox';
import type { Client, FrameHandler, FrameHandlers, Hub } from './hub';
import type { StoredMessage, Thread } from './threads';
import {
  append,
  find,
  forReader,
  page,
  react,
  readMentions,
  remove,
  replace,
  replyRecord,
  unreadOf,
} from './threads';
import { handleOf, newId, number, text } from './world';

/** A conversation as one frame of one person names it, with what that person may do there. */
export interface Place {
  readonly thread: Thread;
  /** "dm:", "group:" or "chan:" with the id, as the asking person writes it. */
  readonly ref: string;
  readonly audience: readonly string[];
  /** The fields by which frames to this reader name the conversation. */
  names(readerId: string): Record<string, string>;
  /** The same fields as messages carry them; they don't differ by reader. */
  readonly messageFields: Record<string, string>;
  readonly may: {
    readonly post: boolean;
    readonly react: boolean;
    readonly pin: boolean;
    readonly moderate: boolean;
  };
  /** Why this person's text is refused, when it is. */
  readonly refusal?: string;
}

/** What differs between direct messages, groups and channels. */
export interface ThreadKind {
  readonly prefix: 'dm' | 'group' | 'channel';
  /** The type of the frame that carries a new message. */
  readonly messageType: string;
  readonly deleteType: string;
  locate(from: Client, frame: Frame, hub: Hub): Place | undefined;
  /** The conversation key in "read-elsewhere". */
  readKey(place: Place, readerId: string): Record<string, string>;
  onRead(place: Place, from: Client, upToTs: number, hub: Hub): void;
  onPosted?(place: Place, message: StoredMessage, from: Client, hub: Hub): void;
  historyExtras(place: Place, readerId: string): Record<string, unknown>;
}

export function threadFrames(kind: ThreadKind): FrameHandlers {
  const { prefix } = kind;

  const withPlace =
    (act: (place: Place, from: Client, frame: Frame, hub: Hub) => void): FrameHandler =>
    (from, frame, hub) => {
      const place = kind.locate(from, frame, hub);
      if (place) act(place, from, frame, hub);
    };

  const send: FrameHandler = (from, frame, hub) => {
    const place = kind.locate(from, frame, hub);
    const clientNonce = text(frame, 'clientNonce');
    const refuse = (reason: string) =>
      from.send({
        type: `${prefix}-rejected`,
        ...(prefix === 'dm' ? { toUserId: text(frame, 'toUserId') } : (place?.names(from.account.id) ?? {})),
        clientNonce,
        reason,
      });
    if (!place?.may.post) return refuse(place?.refusal ?? 'not-allowed');
    const forwarded = frame.forwardOf ? readForward(from, frame.forwardOf, hub) : undefined;
    const body = text(frame, 'body');
    if (body.length > MAX_LONG_TEXT_LEN) return refuse('too-long');
    if (!body.trim() && !Array.isArray(frame.attachments)) return refuse('empty');
    // A device that never saw the echo sends the same nonce again: the message stands already.
    const known =
      clientNonce &&
      place.thread.messages.find((m) => m.clientNonce === clientNonce && m.fromUserId === from.account.id);
    if (known) return from.send({ type: kind.messageType, message: forReader(known, from.account.id) });
    const mentions = readMentions(frame.mentions);
    const replyTo = frame.replyToId ? replyRecord(place.thread, text(frame, 'replyToId')) : undefined;
    const message = append(
      place.thread,
      {
        id: newId(),
        fromUserId: from.account.id,
        body,
        ...place.messageFields,
        ...(clientNonce ? { clientNonce } : {}),
        ...(mentions.length ? { mentions } : {}),
        ...(replyTo ? { replyTo } : {}),
        ...(forwarded ? { forwardedFrom: forwarded } : {}),
        ...(Array.isArray(frame.attachments) ? { attachments: frame.attachments } : {}),
      },
      hub.world.now(),
    );
    hub.push(place.audience, (reader) => ({ type: kind.messageType, message: forReader(message, reader) }));
    kind.onPosted?.(place, message, from, hub);
  };

  const historyReq = withPlace((place, from, frame) => {
    const asked = {
      before: number(frame, 'before'),
      beforeId: text(frame, 'beforeId') || undefined,
      aroundId: text(frame, 'aroundId') || undefined,
    };
    const { messages, hasMore, hasMoreNewer } = page(place.thread, asked);
    const reader = from.account.id;
    from.send({
      type: `${prefix}-history`,
      ...place.names(reader),
      messages: messages.map((m) => forReader(m, reader)),
      hasMore,
      ...(asked.aroundId ? { hasMoreNewer } : {}),
      ...(asked.before === undefined ? {} : { before: asked.before }),
      ...(asked.aroundId ? { aroundId: asked.aroundId } : {}),
      ...kind.historyExtras(place, reader),
    });
  });

  const edit = withPlace((place, from, frame, hub) => {
    const messageId = text(frame, 'messageId');
    const message = find(place.thread, messageId);
    const refuse = (reason: string) =>
      from.send({ type: 'message-edit-rejected', messageId, ref: place.ref, reason });
    const newBody = text(frame, 'newBody');
    if (!message || message.fromUserId !== from.account.id || !place.may.post) return refuse('not-allowed');
    if (newBody.length > MAX_LONG_TEXT_LEN) return refuse('too-long');
    if (!newBody.trim()) return refuse('empty');
    const base = number(frame, 'baseEditedAt');
    if (base !== undefined && base < (message.editedAt ?? 0)) return refuse('stale');
    const mentions = readMentions(frame.mentions);
    const had = new Set(message.mentions?.map((m) => m.userId));
    const mentionsAdded = mentions.filter((m) => !had.has(m.userId)).map((m) => m.userId);
    const { mentions: _old, ...rest } = message;
    const edited: StoredMessage = {
      ...rest,
      body: newBody,
      editedAt: Math.max(hub.world.now(), (message.editedAt ?? 0) + 1),
      ...(mentions.length ? { mentions } : {}),
    };
    replace(place.thread, edited);
    hub.push(place.audience, (reader) => {
      const { body, fullLen } = forReader(edited, reader);
      return {
        type: `${prefix}-edited`,
        ...place.names(reader),
        messageId,
        fromUserId: edited.fromUserId,
        body,
        editedAt: edited.editedAt,
        ...(fullLen ? { fullLen } : {}),
        mentions,
        mentionsAdded,
        ...(reader === from.account.id
          ? {}
          : { mentionUnread: unreadOf(place.thread, reader).mentionUnread }),
      };
    });
  });

  return {
    [`${prefix}-send`]: send,
    [`${prefix}-history-req`]: historyReq,
    [`${prefix}-edit`]: edit,
    [kind.deleteType]: withPlace((place, from, frame, hub) => {
      const messageId = text(frame, 'messageId');
      const message = find(place.thread, messageId);
      if (!message || (message.fromUserId !== from.account.id && !place.may.moderate)) return;
      remove(place.thread, messageId);
      hub.push(place.audience, (reader) => ({
        type: `${prefix}-deleted`,
        ...place.names(reader),
        messageId,
      }));
    }),
    [`${prefix}-react`]: withPlace((place, from, frame, hub) => {
      const emoji = text(frame, 'emoji');
      const messageId = text(frame, 'messageId');
      const add = frame.add === true;
      if (!place.may.react || !emoji || emoji.length > 32) return;
      if (!react(place.thread, messageId, from.account.id, emoji, add)) return;
      hub.push(place.audience, (reader) => ({
        type: `${prefix}-reaction`,
        ...place.names(reader),
        messageId,
        userId: from.account.id,
        emoji,
        add,
      }));
    }),
    [`${prefix}-pin`]: withPlace((place, from, frame, hub) => {
      const message = find(place.thread, text(frame, 'messageId'));
      if (!message || !place.may.pin) return;
      const pinned = frame.pinned === true;
      const { pinnedAt: _at, pinnedBy: _by, ...rest } = message;
      const pinnedAt = hub.world.now();
      replace(place.thread, pinned ? { ...rest, pinnedAt, pinnedBy: from.account.id } : rest);
      hub.push(place.audience, (reader) => ({
        type: `${prefix}-pinned`,
        ...place.names(reader),
        messageId: message.id,
        userId: from.account.id,
        pinned,
        ...(pinned ? { pinnedAt } : {}),
      }));
    }),
    [`${prefix}-pins-req`]: withPlace((place, from) => {
      const pins = place.thread.messages.filter((m) => m.pinnedAt).sort((a, b) => b.pinnedAt! - a.pinnedAt!);
      from.send({
        type: `${prefix}-pins`,
        ...place.names(from.account.id),
        messages: pins.map((m) => forReader(m, from.account.id)),
      });
    }),
    [`${prefix}-typing`]: withPlace((place, from, frame, hub) => {
      if (!place.may.post) return;
      const others = place.audience.filter((id) => id !== from.account.id);
      hub.push(others, (reader) => ({
        type: `${prefix}-typing`,
        ...(prefix === 'dm' ? {} : place.names(reader)),
        fromUserId: from.account.id,
        isTyping: frame.isTyping === true,
      }));
    }),
    [`${prefix}-read`]: withPlace((place, from, frame, hub) => {
      const upToTs = number(frame, 'upToTs');
      const me = from.account.id;
      if (upToTs === undefined || upToTs <= (place.thread.reads.get(me)?.upTo ?? 0)) return;
      const at = hub.world.now();
      place.thread.reads.set(me, { upTo: upToTs, at });
      hub.pushOthers(from, {
        type: 'read-elsewhere',
        ...kind.readKey(place, me),
        upToTs,
        ...unreadOf(place.thread, me),
      });
      kind.onRead(place, from, upToTs, hub);
    }),
  };
}

/** Names the source of a forwarded message, if the sender may read it. */
function readForward(from: Client, value: unknown, hub: Hub): ForwardRecord | undefined {
  const { ref, messageId } = (value ?? {}) as { ref?: unknown; messageId?: unknown };
  if (typeof ref !== 'string' || typeof messageId !== 'string') return undefined;
  const source = locateRef(from, ref, hub);
  const message = source && find(source.thread, messageId);
  if (!message) return undefined;
  const author = hub.world.accounts.get(message.fromUserId);
  const sourceKind = ref.startsWith('dm:') ? 'dm' : ref.startsWith('group:') ? 'group' : 'channel';
  return {
    authorName: author?.displayName ?? 'Someone',
    ...(author ? { authorHandle: handleOf(author) } : {}),
    sourceKind,
  };
}

const REF_FIELDS: Record<string, string> = { dm: 'withUserId', group: 'groupId', chan: 'channelId' };
const kinds = new Map<string, ThreadKind>();

/** Each kind makes itself known, so that a reference of any kind can be looked up. */
export function registerKind(refPrefix: 'dm' | 'group' | 'chan', kind: ThreadKind): ThreadKind {
  kinds.set(refPrefix, kind);
  return kind;
}

/** The conversation behind a reference such as "group:…", if this person may read it. */
export function locateRef(from: Client, ref: string, hub: Hub): Place | undefined {
  const cut = ref.indexOf(':');
  const prefix = ref.slice(0, cut);
  const field = Object.hasOwn(REF_FIELDS, prefix) ? REF_FIELDS[prefix] : undefined;
  if (!field) return undefined;
  return kinds.get(prefix)?.locate(from, { type: '', [field]: ref.slice(cut + 1) }, hub);
}
