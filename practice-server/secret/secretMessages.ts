import { sdmTag } from '../../src/account/notifications/notificationTags';
import { fromB64 } from '../../src/e2e/bytes';
import { isHkWrapShape } from '../../src/e2e/devices/hiddenKeys';
import { SECRET_BACKFILL_PAGE_ROWS, SECRET_CT_INLINE_B64_MAX } from '../../src/e2e/limits';
import { decodeHeaderB64, type SecretHeader } from '../../src/e2e/message/header';
import { ctBytes, isMsgWrapShape, verifyMessage } from '../../src/e2e/message/messageKeys';
import type { SecretEnvelope } from '../../src/e2e/message/openMessage';
import type { ChatMessage } from '../../src/vocabulary/chat/messages';
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { dmKey } from '../chats/chatRecords';
import { readOf, shareReads } from '../chats/threadFrames';
import {
  append,
  find,
  markDelivered,
  newThread,
  page,
  react,
  remove,
  replace,
  type StoredMessage,
  type Thread,
  unreadOf,
} from '../chats/threads';
import type { FrameHandler, FrameHandlers } from '../concern';
import { number, objects, text } from '../fields';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import type { Account } from '../people/accounts';
import { pushNews, pushRead } from '../people/pushMessages';
import { speaksAs } from './devices';
import { tell } from './dishonesty';
import {
  currentOf,
  devicesOf,
  headHkId,
  namedHead,
  pageSizesIn,
  secretsOf,
  secretThreadsIn,
} from './secretRecords';

interface SecretPlace {
  readonly thread: Thread;
  readonly other: Account;
}

const threadWith = (me: Account, other: Account, hub: Hub): Thread => {
  const threads = secretThreadsIn(hub.world);
  const key = dmKey(me.id, other.id);
  const thread = threads.get(key) ?? newThread();
  threads.set(key, thread);
  return thread;
};

const placeWith = (me: Account, otherId: string, hub: Hub): SecretPlace | null => {
  const other = hub.world.accounts.get(otherId);
  return other && other !== me ? { thread: threadWith(me, other, hub), other } : null;
};

/** The secret thread of this person that holds the message. */
function placeOf(me: Account, messageId: string, hub: Hub): SecretPlace | null {
  for (const other of hub.world.accounts.values()) {
    const thread = secretThreadsIn(hub.world).get(dmKey(me.id, other.id));
    if (thread && find(thread, messageId)) return { thread, other };
  }
  return null;
}

const envelopeOf = (message: ChatMessage) => message.envelope as SecretEnvelope;

/** The envelope for one device: only its own wrapped keys, and no long ciphertext, which it requests separately. */
function envelopeFor(envelope: SecretEnvelope, client: Client) {
  const { header, ct, sig, wraps = [], hkWraps = [] } = envelope;
  const sdId = speaksAs(client);
  const wrap = wraps.find((one) => one.sdId === sdId)?.wrap;
  const own = hkWraps.filter(({ userId }) => userId === client.account.id);
  const isLong = ct.length > SECRET_CT_INLINE_B64_MAX;
  return {
    header,
    ct: isLong ? '' : ct,
    ...(isLong && { ctLen: ct.length }),
    sig,
    ...(wrap && { wrap }),
    ...(own.length > 0 && { hkWraps: own }),
  };
}

function rowFor(message: StoredMessage, client: Client) {
  const { body: _body, ...rest } = message;
  return { ...rest, envelope: envelopeFor(envelopeOf(message), client) };
}

function tellBoth({ other }: SecretPlace, me: Account, frame: (to: Client) => Frame, hub: Hub): void {
  for (const client of hub.clients) {
    if (client.account === me || client.account === other) tell(client, frame(client), hub);
  }
}

/** The encrypted message, if it fits the current device lists; otherwise the reason for its refusal. */
function readSealed(from: Client, other: Account, frame: Frame): SecretEnvelope | string {
  const sdId = speaksAs(from);
  const device = devicesOf(secretsOf(from.account)).find((one) => one.sdId === sdId);
  if (!device) return 'secret-unavailable';
  const [mine, theirs] = [currentOf(secretsOf(from.account)), currentOf(secretsOf(other))];
  if (!mine || !theirs) return 'secret-no-identity';
  const [header, ct, sig] = [text(frame, 'header'), text(frame, 'ct'), text(frame, 'sig')];
  let read: { header: SecretHeader; bytes: Uint8Array };
  try {
    read = decodeHeaderB64(header);
  } catch {
    return 'secret-unavailable';
  }
  const named = read.header;
  const isOwn = named.from.userId === from.account.id && named.from.sdId === sdId;
  const wraps = objects(frame, 'wraps').map((one) => ({ sdId: text(one, 'sdId'), wrap: text(one, 'wrap') }));
  const hkWraps = objects(frame, 'hkWraps').map((one) => ({
    userId: text(one, 'userId'),
    hkId: text(one, 'hkId'),
    wrap: text(one, 'wrap'),
  }));
  const cipher = ctBytes(ct, named.version);
  const isSound =
    isOwn &&
    cipher !== null &&
    named.to.userId === other.id &&
    wraps.length === named.audience.length &&
    wraps.every((one) => named.audience.includes(one.sdId) && isMsgWrapShape(one.wrap)) &&
    hkWraps.every((one) => isHkWrapShape(one.wrap)) &&
    verifyMessage({
      edPub: fromB64(device.edPub, 32, 'edPub'),
      headerBytes: read.bytes,
      ciphertext: cipher,
      sig,
    });
  if (!isSound) return 'secret-unavailable';
  const fits = ([party, identity]: readonly [SecretHeader['to'], typeof mine]) => {
    const head = namedHead(identity);
    return party.aikPub === head.aikPub && party.epoch === head.epoch;
  };
  const isFresh = fits([named.from, mine]) && fits([named.to, theirs]);
  return isFresh ? { header, ct, sig, wraps, hkWraps } : 'secret-stale';
}

function reject(from: Client, frame: Frame, reason: string, hub: Hub): void {
  const [toUserId, clientNonce] = [text(frame, 'toUserId'), text(frame, 'clientNonce')];
  tell(from, { type: 'dm-rejected', toUserId, clientNonce, reason }, hub);
}

const isSecret = (frame: Frame): boolean => frame.secret === true;
const onlySecret =
  (handler: FrameHandler): FrameHandler =>
  (from, frame, hub) => {
    if (isSecret(frame)) handler(from, frame, hub);
  };

/** Handles frames that name only a message, not its conversation. */
const onMessage =
  (
    change: (from: Client, place: SecretPlace, message: StoredMessage, frame: Frame, hub: Hub) => void,
  ): FrameHandler =>
  (from, frame, hub) => {
    const place = placeOf(from.account, text(frame, 'messageId'), hub);
    const message = place && find(place.thread, text(frame, 'messageId'));
    if (message) change(from, place, message, frame, hub);
  };

/** The same for changes that only friends may make. */
const amongFriends = (change: Parameters<typeof onMessage>[0]): FrameHandler =>
  onMessage((from, place, message, frame, hub) => {
    if (from.account.friends.has(place.other.id)) change(from, place, message, frame, hub);
  });

/** Whether this device has got a key to the message. */
function opens(client: Client, message: StoredMessage): boolean {
  const sdId = speaksAs(client);
  const hasWrap = envelopeOf(message).wraps?.some((one) => one.sdId === sdId);
  const hkId = headHkId(secretsOf(client.account));
  return sdId !== '' && (hasWrap || (hkId !== null && hkIdsOf(message, client.account).includes(hkId)));
}

/** Tells the writer that a device that can open the message has received it. */
function deliver({ thread, other: writer }: SecretPlace, to: Client, hub: Hub): void {
  const message = thread.messages.findLast((one) => one.fromUserId === writer.id && opens(to, one));
  if (!message || message.deliveredAt) return;
  markDelivered(thread, writer.id, message.ts);
  const receipt = { type: 'dm-receipt', secret: true, byUserId: to.account.id, state: 'delivered' };
  for (const client of hub.clientsOf(writer.id)) tell(client, { ...receipt, upToTs: message.ts }, hub);
}

/** To be called when a device has proved that it is one of the account's. */
export function deliverWaiting(to: Client, hub: Hub): void {
  for (const id of to.account.friends) {
    const place = placeWith(to.account, id, hub);
    if (place) deliver(place, to, hub);
  }
}

export const secretMessageFrames: FrameHandlers = {
  'secret-dm-send'(from, frame, hub) {
    const me = from.account;
    const place = placeWith(me, text(frame, 'toUserId'), hub);
    if (!place || !me.friends.has(place.other.id)) return reject(from, frame, 'not-friends', hub);
    const envelope = readSealed(from, place.other, frame);
    if (typeof envelope === 'string') return reject(from, frame, envelope, hub);
    const message = append(
      place.thread,
      { id: newId(), fromUserId: me.id, toUserId: place.other.id, body: '', envelope },
      hub.world.now(),
    );
    const own = { clientNonce: text(frame, 'clientNonce') };
    tellBoth(
      place,
      me,
      (to) => ({ type: 'dm', message: { ...rowFor(message, to), ...(to.account === me && own) } }),
      hub,
    );
    const news = { tag: sdmTag(me.id), title: me.displayName, body: 'Secret message' };
    pushNews(place.other.id, news, hub);
    for (const to of hub.clientsOf(place.other.id)) deliver({ ...place, other: me }, to, hub);
  },
  'secret-dm-edit': amongFriends((from, place, message, frame, hub) => {
    if (message.fromUserId !== from.account.id) return;
    const envelope = readSealed(from, place.other, frame);
    if (typeof envelope === 'string') return;
    const [before, after] = [envelopeOf(message), envelope].map(
      ({ header }) => decodeHeaderB64(header).header,
    );
    if (before!.uuid !== after!.uuid || after!.editSeq <= before!.editSeq) return;
    const edited = { ...message, envelope, editedAt: hub.world.now() };
    replace(place.thread, edited);
    const { id: messageId, editedAt } = edited;
    tellBoth(
      place,
      from.account,
      (to) => ({ type: 'dm-edited', messageId, envelope: envelopeFor(envelope, to), editedAt }),
      hub,
    );
  }),
  'secret-ct-req': (from, frame, hub) => {
    const messageId = text(frame, 'messageId');
    const place = placeOf(from.account, messageId, hub);
    const message = place && find(place.thread, messageId);
    const refuse = (reason: string) => tell(from, { type: 'secret-ct-refused', messageId, reason }, hub);
    if (!message) return refuse('gone');
    const { header, ct } = envelopeOf(message);
    const { editSeq } = decodeHeaderB64(header).header;
    if (editSeq !== frame.editSeq) return refuse('stale');
    tell(from, { type: 'secret-ct', messageId, editSeq, ct }, hub);
  },
  'dm-history-req': onlySecret((from, frame, hub) => {
    const place = placeWith(from.account, text(frame, 'withUserId'), hub);
    if (!place) return;
    const before = number(frame, 'before');
    const { messages, hasMore } = page(place.thread, { before }, pageSizesIn(hub.world).messages);
    const read = readOf(place.thread, place.other.id, from.account.id, hub.world);
    tell(
      from,
      {
        type: 'dm-history',
        secret: true,
        withUserId: place.other.id,
        ...(before !== undefined && { before }),
        messages: messages.map((message) => rowFor(message, from)),
        hasMore,
        readUpTo: read?.upTo ?? null,
        ...(read && { readAt: read.at }),
      },
      hub,
    );
  }),
  'dm-typing': onlySecret((from, frame, hub) => {
    const fromUserId = from.account.id;
    const typing = { type: 'dm-typing', secret: true, fromUserId, isTyping: frame.isTyping === true };
    if (!from.account.friends.has(text(frame, 'toUserId'))) return;
    for (const client of hub.clientsOf(text(frame, 'toUserId'))) tell(client, typing, hub);
  }),
  'dm-read': onlySecret((from, frame, hub) => {
    const me = from.account;
    const place = placeWith(me, text(frame, 'withUserId'), hub);
    const upToTs = number(frame, 'upToTs');
    if (!place || upToTs === undefined || upToTs <= (place.thread.reads.get(me.id)?.upTo ?? 0)) return;
    const at = hub.world.now();
    place.thread.reads.set(me.id, { upTo: upToTs, at });
    const { unread } = unreadOf(place.thread, me);
    const { id } = place.other;
    const elsewhere = { type: 'read-elsewhere', kind: 'dm', secret: true, id, upToTs, unread };
    for (const client of hub.clientsOf(me.id)) if (client !== from) tell(client, elsewhere, hub);
    if (!unread) pushRead(me.id, sdmTag(id), hub);
    if (!shareReads(me.id, id, hub.world)) return;
    const receipt = { type: 'dm-receipt', secret: true, byUserId: me.id, state: 'read', upToTs, readAt: at };
    for (const client of hub.clientsOf(id)) tell(client, receipt, hub);
  }),
  'dm-react': amongFriends((from, place, { id: messageId }, frame, hub) => {
    const change = {
      messageId,
      userId: from.account.id,
      emoji: text(frame, 'emoji'),
      add: frame.add === true,
    };
    if (!react(place.thread, change)) return;
    tellBoth(place, from.account, () => ({ type: 'dm-reaction', ...change }), hub);
  }),
  'dm-pin': amongFriends((from, place, message, frame, hub) => {
    const { pinnedAt: _at, pinnedBy: _by, ...bare } = message;
    const userId = from.account.id;
    const at = hub.world.now();
    const pinned = frame.pinned === true;
    replace(place.thread, pinned ? { ...bare, pinnedAt: at, pinnedBy: userId } : bare);
    const change = { messageId: message.id, pinned, userId, ...(pinned && { pinnedAt: at }) };
    tellBoth(
      place,
      from.account,
      (to) => {
        const withUserId = to.account === from.account ? place.other.id : userId;
        return { type: 'dm-pinned', withUserId, ...change };
      },
      hub,
    );
  }),
  'dm-delete': onMessage((from, place, message, _frame, hub) => {
    if (message.fromUserId !== from.account.id) return;
    remove(place.thread, message.id);
    tellBoth(place, from.account, () => ({ type: 'dm-deleted', messageId: message.id }), hub);
  }),
  'secret-backfill-page-req'(from, frame, hub) {
    const me = from.account;
    const rows = [...secretThreadsIn(hub.world)]
      .filter(([key]) => key.split(':').includes(me.id))
      .flatMap(([, thread]) => thread.messages)
      .filter((message) => !hkIdsOf(message, me).includes(headHkId(secretsOf(me)) ?? ''))
      .sort((a, b) => b.ts - a.ts || (a.id < b.id ? 1 : -1));
    const cursor = text(frame, 'cursor');
    const isAfter = ({ ts, id }: StoredMessage) => `${String(ts).padStart(16, '0')}.${id}` < cursor;
    const rest = cursor ? rows.filter(isAfter) : rows;
    const shown = rest.slice(0, SECRET_BACKFILL_PAGE_ROWS);
    const last = shown.at(-1);
    tell(
      from,
      {
        type: 'secret-backfill-page',
        rows: shown.map((message) => rowFor(message, from)),
        ...(last &&
          rest.length > shown.length && { cursor: `${String(last.ts).padStart(16, '0')}.${last.id}` }),
      },
      hub,
    );
  },
  'secret-hk-backfill'(from, frame, hub) {
    const me = from.account;
    const refused: object[] = [];
    for (const item of objects(frame, 'items')) {
      const [messageId, hkId, wrap] = [text(item, 'messageId'), text(item, 'hkId'), text(item, 'wrap')];
      const place = placeOf(me, messageId, hub);
      const message = place && find(place.thread, messageId);
      const isCurrent =
        message && decodeHeaderB64(envelopeOf(message).header).header.editSeq === item.editSeq;
      if (!speaksAs(from) || !isCurrent || hkId !== headHkId(secretsOf(me)) || !isHkWrapShape(wrap)) {
        refused.push({ messageId, reason: 'stale' });
        continue;
      }
      const envelope = envelopeOf(message);
      const others = (envelope.hkWraps ?? []).filter((one) => one.userId !== me.id || one.hkId !== hkId);
      const hkWraps = [...others, { userId: me.id, hkId, wrap }];
      replace(place.thread, { ...message, envelope: { ...envelope, hkWraps } });
    }
    tell(from, { type: 'secret-hk-backfill-result', refused }, hub);
  },
};

const hkIdsOf = (message: StoredMessage, me: Account): string[] =>
  (envelopeOf(message).hkWraps ?? []).filter(({ userId }) => userId === me.id).map(({ hkId }) => hkId);

/** The person's secret threads, for the list of conversations. */
export function secretThreadsOf(me: Account, hub: Hub): object[] {
  return [...hub.world.accounts.values()].flatMap((other) => {
    const thread = secretThreadsIn(hub.world).get(dmKey(me.id, other.id));
    const last = thread?.messages.at(-1);
    return last ? [{ id: other.id, lastActivityTs: last.ts, unread: unreadOf(thread!, me).unread }] : [];
  });
}
