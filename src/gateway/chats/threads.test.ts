import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createFakeClock, type FakeClock } from '../../platform/doubles/clock';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { Frame } from '../../vocabulary/chat/outbox';
import type { Friend } from '../../vocabulary/people/people';
import { createOpenLine } from '../doubles/openLine';
import { type Chat, createChat } from './chat';
import { createDmSync, type DmSync } from './dmSync';
import { createGroupSync, type GroupSync } from './groupSync';

const ME = 'me';
const friend = (userId: string) => ({ userId, displayName: `Name of ${userId}` }) as Friend;

let clock: FakeClock;
let line: ReturnType<typeof createOpenLine>;
let sent: Frame[];
let live: boolean;
let dms: DmSync;
let ann: Chat;
const onDirectMessage = vi.fn();
const onMessageGone = vi.fn();
const onSendFailed = vi.fn();
const onUnsentGone = vi.fn();
const onReadElsewhere = vi.fn();
/** The message that the notification shows. */
let notified: string | undefined;

const last = () => sent.at(-1);

beforeEach(() => {
  clock = createFakeClock(undefined, 1);
  line = createOpenLine(clock);
  sent = line.sent;
  live = true;
  vi.clearAllMocks();
  dms = createDmSync({
    ...line,
    clock,
    selfId: () => ME,
    friends: () => [friend('ann')],
    isLive: () => live,
    onDirectMessage,
    onMessageGone,
    onSendFailed,
    onUnsentGone,
    onReadElsewhere,
    hearsOfMissed: () => true,
    isNotified: (id) => id === notified,
  });
  ann = createChat(dms.threads, { kind: 'dm', id: 'ann' });
  dms.handle({ type: 'auth-ok', features: { jumpToMessage: true } });
});
afterEach(() => dms.dispose());

let ids = 0;
const from = (fromUserId: string, ts: number, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: `m${++ids}`,
  ts,
  fromUserId,
  toUserId: fromUserId === ME ? 'ann' : ME,
  body: 'Hello',
  ...more,
});
const dm = (message: ChatMessage) => dms.handle({ type: 'dm', message });
const history = (messages: ChatMessage[], more: object = {}) =>
  dms.handle({ type: 'dm-history', withUserId: 'ann', messages, hasMore: true, ...more });
const rows = () => ann.unsent.sends;

test('messages that the server’s list has counted already aren’t counted again when they come themselves', () => {
  const lastMessage = { body: 'Hello', fromUserId: 'ann' };
  const counts = { kind: 'dm', id: 'ann', unread: 2, mentionUnread: 0 };
  dms.handle({ type: 'conversation-list', conversations: [{ ...counts, lastActivityTs: 101, lastMessage }] });
  const unreadAfter = (ts: number) => {
    dm(from('ann', ts));
    return ann.unread;
  };
  expect([100, 101, 101, 102].map(unreadAfter)).toEqual([2, 2, 3, 4]);
});

test('a request for older messages that was lost with the connection is sent again', () => {
  history([from('ann', 100)]);
  ann.history.loadOlder();
  dms.handle({ type: 'auth-ok', features: {} });
  expect(sent.filter(({ before }) => before === 100)).toHaveLength(2);
  history([from('ann', 50)], { before: 100 });
  expect(ann.history.messages).toHaveLength(2);
});

test('pages that the server read before a deletion and an edit undo neither', () => {
  const [gone, edited] = [from('ann', 10, { body: 'gone' }), from('ann', 20, { body: 'old' })];
  const answer = from('ann', 30, { replyTo: { id: gone.id, body: 'gone' } });
  history([edited, answer]);
  ann.history.loadOlder();
  dms.handle({ type: 'dm-deleted', messageId: gone.id, fromUserId: 'ann' });
  dms.handle({ type: 'dm-edited', messageId: edited.id, fromUserId: 'ann', body: 'new', editedAt: 40 });
  history([edited, answer]);
  history([gone], { before: 20 });
  expect(ann.history.messages).toMatchObject([
    { body: 'new' },
    { id: answer.id, replyTo: { id: gone.id, deleted: true } },
  ]);
});

test('a deletion that names no conversation, as of a secret message, doesn’t load all of them', () => {
  const conversations = Array.from({ length: 100 }, (_, at) => ({
    kind: 'dm',
    id: `friend${at}`,
    lastActivityTs: at,
    lastMessage: { body: 'Hi', fromUserId: `friend${at}` },
  }));
  dms.handle({ type: 'conversation-list', conversations });
  const asked = () => sent.splice(0).map(({ withUserId }) => withUserId);
  dms.handle({ type: 'dm-deleted', messageId: 'named', fromUserId: 'friend1' });
  expect(asked()).toEqual(['friend1']);
  // None of the texts in the list is the person's own.
  dms.handle({ type: 'dm-deleted', messageId: 'own', fromUserId: ME });
  expect(asked()).toEqual([]);
  for (const messageId of ['secret1', 'secret2']) dms.handle({ type: 'dm-deleted', messageId });
  const latest = asked();
  expect(latest).toContain('friend99');
  expect(latest.length).toBeLessThan(30);
});

describe('a send', () => {
  test('shows at once and goes when its echo brings the message', () => {
    ann.send('Hi', { replyToId: 'r1' });
    const { clientNonce } = last() as Frame & { clientNonce: string };
    expect(last()).toEqual({ type: 'dm-send', toUserId: 'ann', body: 'Hi', replyToId: 'r1', clientNonce });
    expect(rows()).toMatchObject([{ nonce: clientNonce, body: 'Hi' }]);
    dm(from(ME, 10, { clientNonce }));
    expect(rows()).toEqual([]);
    expect(ann.history.messages).toHaveLength(1);
    expect(dms.api.unread.get('ann') ?? 0).toBe(0);
    // A timer would wake the phone for nothing.
    expect(clock.pending).toBe(0);
  });

  test('fails only after 15 seconds of live connection, when the history lacks it too', async () => {
    live = false;
    ann.send('Hi');
    await clock.advance(60_000);
    expect(last()?.type).toBe('dm-send');
    live = true;
    await clock.advance(25_000);
    expect([last()?.type, rows()[0]?.failed]).toEqual(['dm-history-req', undefined]);
    // A page that doesn't reach back far enough proves nothing.
    const now = clock.now();
    history([from('ann', now)]);
    expect([last(), rows()[0]?.failed]).toMatchObject([{ before: now }, undefined]);
    history([from('ann', now - 999_999)], { before: now });
    expect(rows()[0]?.failed).toBe('timeout');
    const { nonce } = rows()[0]!;
    ann.unsent.retry(nonce);
    expect([last()?.clientNonce, rows()]).toMatchObject([nonce, [{ nonce }]]);
    await clock.advance(25_000);
    expect(last()?.type).toBe('dm-history-req');
    dm(from(ME, 10, { clientNonce: nonce }));
    expect([rows(), line.kept.open]).toEqual([[], []]);
  });

  test('that failed is looked for at the next sign-in, but not at each one', async () => {
    ann.send('Hi');
    await clock.advance(25_000);
    history([], { hasMore: false });
    for (const asked of [['dm-history-req'], []]) {
      sent.length = 0;
      dms.handle({ type: 'auth-ok', features: {} });
      dms.restoreOutbox(line.kept.open);
      expect(sent.map(({ type }) => type)).toEqual(asked);
      history([], { hasMore: false });
    }
    expect(rows()).toMatchObject([{ body: 'Hi', failed: 'timeout' }]);
  });

  test('that the server refused is retried under a new nonce', () => {
    ann.send('Hi');
    const { nonce } = rows()[0]!;
    dms.handle({ type: 'dm-rejected', toUserId: 'ann', clientNonce: nonce, reason: 'throttled' });
    expect(line.kept.open).toMatchObject([{ failed: 'throttled' }]);
    ann.unsent.retry(nonce);
    expect(last()?.clientNonce).not.toBe(nonce);
    dms.handle({ type: 'dm-rejected', toUserId: 'ann', clientNonce: rows()[0]!.nonce, reason: 'throttled' });
    ann.unsent.discard(rows()[0]!.nonce);
    expect([rows(), line.kept.open]).toEqual([[], []]);
  });

  test('that the server refused is reported unless its conversation is open', () => {
    const refuse = (reason: string) => {
      ann.send('Hi');
      dms.handle({ type: 'dm-rejected', toUserId: 'ann', clientNonce: rows().at(-1)!.nonce, reason });
    };
    refuse('throttled');
    ann.history.setActive(true);
    refuse('empty');
    expect(onSendFailed.mock.calls).toEqual([['throttled']]);
  });

  test('that was written before the line broke goes out again only when the history lacks it', () => {
    for (const body of ['stored', 'lost', 'refused']) ann.send(body);
    const [stored, lost, refused] = rows().map(({ nonce }) => nonce);
    dms.handle({ type: 'dm-rejected', toUserId: 'ann', clientNonce: refused, reason: 'throttled' });
    line.kept.lineLost();
    dms.handle({ type: 'auth-ok', features: {} });
    dms.restoreOutbox(line.kept.open);
    sent.length = 0;
    history([from(ME, clock.now(), { clientNonce: stored! })], { hasMore: false });
    expect(sent).toMatchObject([{ type: 'dm-send', body: 'lost', clientNonce: lost }]);
    expect(rows().map(({ nonce, failed }) => [nonce, failed])).toEqual([
      [lost, undefined],
      [refused, 'throttled'],
    ]);
  });

  test('that breaks the connection each time is left to the person', () => {
    ann.send('Hi');
    const { nonce } = rows()[0]!;
    const reads = () => sent.splice(0).filter(({ type }) => type === 'dm-history-req').length;
    let [writes, searches] = [1, 0];
    for (let time = 0; time < 8; time++) {
      line.kept.lineLost();
      sent.length = 0;
      dms.handle({ type: 'auth-ok', features: {} });
      dms.restoreOutbox(line.kept.open);
      searches += reads();
      history([], { hasMore: false });
      writes += sent.filter(({ clientNonce }) => clientNonce === nonce).length;
    }
    expect([writes, searches, rows()]).toMatchObject([5, 6, [{ body: 'Hi', failed: 'timeout' }]]);
  });

  test('is not sent twice by a server that keeps no nonces', () => {
    dm(from(ME, clock.now(), { body: 'ok' }));
    const known = ann.history.messages;
    for (const body of ['stored', 'ok']) ann.send(body);
    line.kept.lineLost();
    dms.handle({ type: 'auth-ok', features: {} });
    dms.restoreOutbox(line.kept.open);
    sent.length = 0;
    history([...known, from(ME, clock.now(), { body: 'stored' })], { hasMore: false });
    expect([sent, rows()]).toMatchObject([[{ type: 'dm-send', body: 'ok' }], [{ body: 'ok' }]]);
  });

  test('is found by its words even if the page came before the saved texts were read', () => {
    ann.send('Hi');
    const page = [from(ME, clock.now(), { body: 'Hi' })];
    dms.reset();
    dms.handle({ type: 'auth-ok', features: {} });
    history(page, { hasMore: false });
    dms.restoreOutbox(line.kept.open);
    sent.length = 0;
    history(page, { hasMore: false });
    expect([sent, rows()]).toEqual([[], []]);
  });

  test.each([0, 3_600_000])('is told from an equal one before it by a phone that is %i ms ahead', (ahead) => {
    const [before, itself] = [1.5, 2.5].map((ms) => from(ME, clock.now() - ahead + ms, { body: 'ok' }));
    history([before!]);
    ann.send('ok');
    const resentAfter = (page: ChatMessage[]) => {
      dms.reset();
      dms.handle({ type: 'auth-ok', features: {} });
      dms.restoreOutbox(line.kept.open);
      sent.length = 0;
      history(page, { hasMore: false });
      return sent.length;
    };
    expect([resentAfter([before!]), resentAfter([before!, itself!])]).toEqual([1, 0]);
  });

  test('whose echo was lost is settled by the history that holds it', () => {
    ann.send('Hi');
    history([from(ME, 10, { clientNonce: rows()[0]!.nonce })]);
    expect(rows()).toEqual([]);
  });

  test.each([1, 0])(
    'is not sent again if another device deletes it while the page is on its way (%i)',
    (later) => {
      ann.send('Hi');
      const { nonce } = rows()[0]!;
      line.kept.lineLost();
      dms.handle({ type: 'auth-ok', features: {} });
      dms.restoreOutbox(line.kept.open);
      sent.length = 0;
      const mine = from(ME, clock.now(), { body: 'Hi', clientNonce: nonce });
      dms.handle({ type: 'dm-deleted', messageId: mine.id, fromUserId: ME });
      history([mine, ...(later ? [from('ann', clock.now() + 1)] : [])], { hasMore: false });
      expect([sent.filter(({ type }) => type === 'dm-send'), rows()]).toEqual([[], []]);
      expect(ann.history.messages).toHaveLength(later);
    },
  );

  test('under way is not taken for an equal one from another device', () => {
    ann.send('ok');
    const clientNonce = last()?.clientNonce;
    history([from(ME, clock.now() + 1, { body: 'ok' })]);
    dms.handle({ type: 'dm-rejected', toUserId: 'ann', clientNonce, reason: 'throttled' });
    expect(rows()).toMatchObject([{ failed: 'throttled' }]);
  });

  test('to somebody who is no longer a friend is reported once, and stays as failed', () => {
    line.state.down = true;
    ann.send('Hi');
    const friends = (...all: Friend[]) => dms.handle({ type: 'friend-list', friends: all });
    for (const list of [[friend('ann')], [], []]) friends(...list);
    expect(onUnsentGone).toHaveBeenCalledOnce();
    friends(friend('ann'));
    expect(rows()).toMatchObject([{ body: 'Hi', failed: 'not-friends' }]);
  });

  test('made while reading the past brings the thread back to the present', () => {
    const old = from('ann', 5);
    ann.history.jumpTo?.(old.id);
    history([old], { aroundId: old.id, hasMoreNewer: true });
    ann.send('Hi');
    const mine = from(ME, 90, { clientNonce: rows()[0]!.nonce });
    dm(mine);
    expect(rows()).toMatchObject([{ sentId: mine.id }]);
    expect(ann.history.messages).toEqual([old]);
    expect(ann.newest).toEqual(mine);
    expect(last()).toEqual({ type: 'dm-history-req', withUserId: 'ann' });
    history([mine]);
    expect(rows()).toEqual([]);
    expect(ann.history.messages).toEqual([mine]);
  });

  test('above the messages to which the person jumps leaves no row below them', () => {
    const [old, news] = [from('ann', 5), from('ann', 100)];
    ann.send('Hi');
    ann.history.jumpTo?.(old.id);
    history([old], { aroundId: old.id, hasMoreNewer: true });
    dm(from(ME, 90, { clientNonce: rows()[0]!.nonce }));
    ann.history.jumpTo?.(news.id);
    history([news], { aroundId: news.id });
    expect(rows()).toEqual([]);
  });
});

test('a message counts once, alerts with the name of its sender, and mentions stay within the unread', () => {
  const message = from('ann', 10, { mentions: [{ userId: ME, name: 'Me' }] });
  dm(message);
  dm(message);
  expect(ann.history.messages).toEqual([message]);
  expect([dms.api.unread.get('ann'), dms.api.mentionUnread.get('ann')]).toEqual([1, 1]);
  expect(onDirectMessage.mock.calls).toEqual([[message, 'Name of ann', true, undefined]]);
  dms.handle({ type: 'read-elsewhere', kind: 'dm', id: 'ann', upToTs: 11 });
  expect(dms.api.unread.has('ann')).toBe(false);
  expect(dms.api.mentionUnread.has('ann')).toBe(false);
});

test('messages count as read only once the person sees the newest of all', () => {
  const marks = () => sent.filter(({ type }) => type === 'dm-read').map(({ upToTs }) => upToTs);
  const state = () => [dms.api.unread.get('ann') ?? 0, marks()];
  const [old, first, second, third] = [from('ann', 5), from('ann', 10), from('ann', 20), from('ann', 30)];
  dm(first);
  ann.history.setActive(true);
  ann.history.see(first.id);
  // The newest page has yet to come.
  expect(state()).toEqual([1, []]);
  history([old, first]);
  expect(state()).toEqual([0, [10]]);
  ann.history.see(null);
  dm(second);
  expect(state()).toEqual([1, [10]]);
  // Around a search hit, the last message that is listed isn't the newest.
  ann.history.jumpTo?.(old.id);
  history([old], { aroundId: old.id, hasMoreNewer: true });
  ann.history.see(old.id);
  expect(state()).toEqual([1, [10]]);
  ann.history.returnToPresent?.();
  history([old, first, second]);
  ann.history.see(second.id);
  expect(state()).toEqual([0, [10, 20]]);
  // After a reconnect, more may have been written than the live message.
  dms.handle({ type: 'auth-ok', features: { jumpToMessage: true } });
  dm(third);
  ann.history.see(third.id);
  expect(state()).toEqual([1, [10, 20]]);
  ann.history.setActive(false);
  history([from('ann', 25), third]);
  expect(state()).toEqual([1, [10, 20]]);
});

test('a message that comes in while the person looks is unread until they see it, even if they leave at once', () => {
  const [seen, missed, late] = [from('ann', 10), from('ann', 30), from('ann', 5)];
  history([seen]);
  ann.history.setActive(true);
  ann.history.see(seen.id);
  // Above the newest one, it is in sight.
  dm(late);
  expect(ann.unread).toBe(0);
  dm(missed);
  ann.history.setActive(false);
  expect(ann.unread).toBe(1);
});

describe('notifications', () => {
  const [one, two, three] = [from('ann', 10), from('ann', 20), from('ann', 30)];
  const told = () =>
    onDirectMessage.mock.calls.splice(0).map(([message, , , late]) => {
      notified = message.id;
      return [message.id, late];
    });
  const listed = (message: ChatMessage, unread: number) =>
    dms.handle({
      type: 'conversation-list',
      conversations: [{ kind: 'dm', id: 'ann', unread, mentionUnread: 0, lastActivityTs: message.ts }],
    });
  const lineIsBack = () => dms.handle({ type: 'auth-ok', features: {} });

  test('tell once of the newest message that came while the connection was broken', () => {
    listed(one, 1);
    history([one]);
    expect(told()).toEqual([]);
    lineIsBack();
    listed(three, 3);
    expect(last()).toEqual({ type: 'dm-history-req', withUserId: 'ann' });
    // The page was lost with the connection.
    lineIsBack();
    listed(three, 3);
    history([one, two, three]);
    expect(told()).toEqual([[three.id, {}]]);
    lineIsBack();
    listed(three, 3);
    history([one, two, three]);
    expect(told()).toEqual([]);
  });

  test('change with an edited message only if they show it', () => {
    const edit = ({ id }: ChatMessage) =>
      dms.handle({ type: 'dm-edited', messageId: id, fromUserId: 'ann', body: 'new', editedAt: 40 });
    for (const message of [one, two]) dm(message);
    told();
    edit(one);
    expect(told()).toEqual([]);
    edit(two);
    expect(onDirectMessage.mock.lastCall?.[0].body).toBe('new');
    expect(told()).toEqual([[two.id, { insteadOf: two.id }]]);
  });

  test('of a deleted message change to what else is unread', () => {
    const gone = ({ id }: ChatMessage) =>
      dms.handle({ type: 'dm-deleted', messageId: id, withUserId: 'ann' });
    for (const message of [one, two, from(ME, 25), three]) dm(message);
    told();
    gone(three);
    expect(told()).toEqual([[two.id, { insteadOf: three.id }]]);
    // The message that is shown now was deleted while the connection was broken.
    lineIsBack();
    listed(one, 1);
    history([one]);
    expect(told()).toEqual([[one.id, { insteadOf: two.id }]]);
    gone(one);
    expect([told(), onMessageGone.mock.calls]).toEqual([[], [[one.id]]]);
    dm(from('ann', 40));
    lineIsBack();
    listed(one, 0);
    expect(onReadElsewhere).toHaveBeenCalledOnce();
  });

  test('of a deleted message don’t change to one that was read, even if the server still counts it', () => {
    dm(one);
    ann.markRead(one.ts);
    dm(two);
    told();
    lineIsBack();
    listed(two, 1);
    history([one]);
    expect([told(), onMessageGone.mock.calls]).toEqual([[], [[two.id]]]);
  });
});

test('a server that ends its support for jumps brings the thread back to the present', () => {
  const [old, newest] = [from('ann', 5), from('ann', 90)];
  const allow = (jumpToMessage: boolean) =>
    dms.handle({ type: 'features-update', features: { jumpToMessage } });
  ann.history.jumpTo?.(old.id);
  history([old], { aroundId: old.id, hasMoreNewer: true });
  allow(false);
  expect([ann.history.jumpTo, last()]).toEqual([undefined, { type: 'dm-history-req', withUserId: 'ann' }]);
  history([newest]);
  expect([ann.history.messages, ann.history.hasMoreNewer]).toEqual([[newest], false]);
  allow(true);
  expect(ann.history.jumpTo).toBeDefined();
});

test('a message that the server no longer finds leaves the thread where it is', () => {
  const newest = from('ann', 90);
  ann.history.jumpTo?.('gone');
  history([], { aroundId: 'gone' });
  expect([ann.history.notFoundId, ann.history.isLoaded]).toEqual(['gone', false]);
  expect(last()).toEqual({ type: 'dm-history-req', withUserId: 'ann' });
  history([newest]);
  ann.history.jumpTo?.('gone');
  expect(ann.history.notFoundId).toBeUndefined();
  history([], { aroundId: 'gone' });
  expect(ann.history.messages).toEqual([newest]);
});

test('the list shows what was said with somebody who is a friend again', () => {
  const friends = (...ids: string[]) => dms.handle({ type: 'friend-list', friends: ids.map(friend) });
  const message = from('ann', 10);
  friends('ann');
  dm(message);
  friends();
  expect(ann.newest).toBeUndefined();
  sent.length = 0;
  friends('ann');
  expect(sent).toEqual([{ type: 'dm-history-req', withUserId: 'ann' }]);
  history([message]);
  expect(ann.newest).toEqual(message);
});

test('a list that was handed out never changes, and stays the same object until something changes', () => {
  dm(from('ann', 1));
  const before = dms.api;
  const list = ann.history.messages;
  expect(dms.api).toBe(before);
  dm(from('ann', 2));
  dm(from('ann', 3));
  expect(list).toHaveLength(1);
  expect(ann.history.messages).toHaveLength(3);
  expect(dms.api.unsent).toBe(before.unsent);
});

test('older pages are asked for after the newest one, one at a time, and only the awaited one is taken', () => {
  const first = from('ann', 100);
  dm(first);
  ann.history.loadOlder();
  expect(sent.filter((f) => f.before !== undefined)).toEqual([]);
  ann.history.request();
  ann.history.loadOlder();
  ann.history.loadOlder();
  const asked = sent.filter((f) => f.before !== undefined);
  expect(asked).toEqual([{ type: 'dm-history-req', withUserId: 'ann', before: 100, beforeId: first.id }]);
  history([from('ann', 50)], { before: 77 });
  expect(ann.history.messages).toHaveLength(1);
  history([from('ann', 50)], { before: 100, hasMore: false });
  expect(ann.history.messages.map((m) => m.ts)).toEqual([50, 100]);
  ann.history.loadOlder();
  expect(sent.filter((f) => f.before !== undefined)).toHaveLength(1);
});

test('a thread that opens at a message stays there, though the newest page was asked for in the meantime', () => {
  const old = from('ann', 5);
  ann.history.jumpTo?.(old.id);
  ann.history.request();
  history([old], { aroundId: old.id, hasMoreNewer: true });
  history([from('ann', 100)]);
  expect(ann.history.messages).toEqual([old]);
});

test('of a conversation that nobody opened, only the newest messages stay loaded, and the others can be had again', () => {
  history([], { hasMore: false });
  for (let ts = 1; ts <= 5000; ts++) dm(from('ann', ts));
  const { messages, hasMore } = ann.history;
  expect([messages.length < 1000, hasMore, messages.at(-1)?.ts]).toEqual([true, true, 5000]);
  expect(dms.api.unread.get('ann')).toBe(5000);
  ann.history.loadOlder();
  expect(last()).toMatchObject({ type: 'dm-history-req', before: messages[0]?.ts });

  ann.history.setActive(true);
  for (let ts = 5001; ts <= 7000; ts++) dm(from('ann', ts));
  expect(ann.history.messages).toHaveLength(messages.length + 2000);
});

test('when the server repeats its list of conversations, a thread at the present keeps all that is loaded', () => {
  const [read, live, newest] = [from('ann', 10), from('ann', 400), from('ann', 500)];
  ann.history.setActive(true, () => true);
  history([read]);
  dms.handle({ type: 'conversation-list', conversations: [] });
  dm(live);
  history([live, newest]);
  expect(ann.history.messages).toEqual([read, live, newest]);
  expect(ann.history.hasMoreNewer).toBe(false);
});

test('an older page that comes after a jump would leave a hole, and is not taken', () => {
  history([from('ann', 100)]);
  ann.history.loadOlder();
  const found = from('ann', 10);
  ann.history.jumpTo?.(found.id);
  history([found], { aroundId: found.id, hasMoreNewer: true });
  history([from('ann', 50)], { before: 100 });
  expect(ann.history.messages).toEqual([found]);
});

test('a call after an unread message neither repeats its notification nor makes it count as deleted', () => {
  const hi = from('ann', 100);
  const lastMessage = { body: hi.body, fromUserId: 'ann' };
  const back = (unread: number, lastActivityTs: number) => {
    dms.handle({ type: 'auth-ok', features: {} });
    const ofAnn = { kind: 'dm', id: 'ann', unread, mentionUnread: 0, lastActivityTs, lastMessage };
    dms.handle({ type: 'conversation-list', conversations: [ofAnn] });
  };
  back(0, 50);
  dm(hi);
  for (const page of [[hi], [hi, from(ME, 150)]]) {
    back(1, 200);
    history(page);
  }
  expect(onDirectMessage).toHaveBeenCalledOnce();
  back(1, 200);
  const next = from('ann', 300, { body: 'Next' });
  dm(next);
  dms.handle({ type: 'dm-deleted', messageId: 'older', withUserId: 'ann' });
  history([hi, next]);
  expect(ann.unread).toBe(2);
});

describe('after a break', () => {
  const again = () => {
    sent.length = 0;
    dms.handle({ type: 'auth-ok', features: { jumpToMessage: true } });
  };
  const loaded = () => ann.history.messages.map((m) => m.id);

  test('what was deleted meanwhile goes, from the far end of an open thread too, and out of quotes', () => {
    const [first, second, third] = [from('ann', 10), from('ann', 20), from('ann', 30)];
    const answer = from('ann', 40, { replyTo: { id: third.id, body: 'Hello' } });
    ann.history.setActive(true);
    history([first, second, third, answer]);
    dms.handle({ type: 'dm-pins', withUserId: 'ann', messages: [second, third] });
    again();
    const shown = { ...answer, replyTo: { id: third.id, deleted: true } };
    history([shown]);
    expect(sent.filter((f) => f.before !== undefined)).toMatchObject([{ before: 40, beforeId: answer.id }]);
    history([first], { before: 40 });
    expect(loaded()).toEqual([first.id, answer.id]);
    expect(ann.pins.records).toEqual([]);
    expect(sent.filter((f) => f.before !== undefined)).toHaveLength(1);
  });

  test.each([false, true])(
    'looking for what was deleted meanwhile loads nothing older than before unless somebody scrolls there (%s)',
    (isWanted) => {
      const [older, first, second, news] = [5, 10, 20, 30].map((ts) => from('ann', ts));
      ann.history.setActive(true);
      history([first!, second!]);
      again();
      history([second!, news!]);
      if (isWanted) ann.history.loadOlder();
      history([older!, first!], { before: 20, hasMore: false });
      expect(loaded()).toEqual([...(isWanted ? [older!.id] : []), first!.id, second!.id, news!.id]);
      expect(ann.history.hasMore).toBe(!isWanted);
    },
  );

  test('a jump to a message just above the loaded ones shows it', () => {
    const [older, first] = [from('ann', 5), from('ann', 10)];
    history([first]);
    again();
    ann.history.jumpTo?.(older.id);
    history([older, first], { aroundId: older.id });
    expect(loaded()).toEqual([older.id, first.id]);
  });

  test('whoever scrolls up gets the older messages though the oldest loaded one is deleted meanwhile', () => {
    const [older, first, second] = [5, 10, 20].map((ts) => from('ann', ts));
    history([first!, second!]);
    again();
    ann.history.loadOlder();
    dms.handle({ type: 'dm-deleted', messageId: first!.id, withUserId: 'ann' });
    history([second!]);
    history([older!], { before: 10 });
    expect(loaded()).toEqual([older!.id, second!.id]);
  });

  test('whoever reads in the past stays there, and a jump that was given up or came too late changes nothing', async () => {
    const old = from('ann', 5);
    ann.history.setActive(true);
    ann.history.jumpTo?.(old.id);
    history([old], { aroundId: old.id, hasMoreNewer: true });
    again();
    expect(sent).toEqual([]);
    history([from('ann', 99)]);
    expect(loaded()).toEqual([old.id]);
    ann.history.returnToPresent?.();
    const present = from('ann', 100);
    history([present]);
    ann.history.jumpTo?.(old.id);
    ann.history.cancelJump?.();
    history([old], { aroundId: old.id, hasMoreNewer: true });
    ann.history.jumpTo?.(old.id);
    await clock.advance(25_000);
    history([old], { aroundId: old.id, hasMoreNewer: true });
    expect(loaded()).toEqual([present.id]);
  });

  test.each([true, false])('longer than a page, only who reads further up stays there: %s', (isReadingUp) => {
    const [read, live, newest] = [from('ann', 10), from('ann', 400), from('ann', 500)];
    history([read]);
    ann.history.setActive(true, () => isReadingUp);
    again();
    dm(live);
    // Before the newest page comes, the connection breaks once more.
    again();
    history([newest]);
    expect(loaded()).toEqual([isReadingUp ? read.id : newest.id]);
    expect(ann.history.hasMoreNewer).toBe(isReadingUp);
    ann.history.returnToPresent?.();
    history([live, newest]);
    expect([loaded(), ann.history.hasMoreNewer]).toEqual([[live.id, newest.id], false]);
  });

  test('what was written meanwhile in an empty conversation can be loaded', () => {
    history([], { hasMore: false });
    again();
    dm(from('ann', 200));
    history([from('ann', 900)]);
    expect(ann.history.hasMore).toBe(true);
  });

  test('a page asked for before a jump leaves no hole when the jump led close to the present', () => {
    const [one, two, three, four] = [10, 20, 30, 40].map((ts) => from('ann', ts));
    ann.history.setActive(true);
    history([one!, two!, three!]);
    again();
    history([three!, four!]);
    history([two!], { before: 30 });
    expect(last()).toMatchObject({ before: 20 });
    ann.history.jumpTo?.(four!.id);
    history([four!], { aroundId: four!.id, hasMoreNewer: false });
    history([one!], { before: 20 });
    expect(loaded()).toEqual([four!.id]);
  });

  test.each([
    ['into the past', 0, true],
    ['close to the present', 3, false],
  ])('what is unread stays so when an older page comes after a jump %s', (_where, hit, hasMoreNewer) => {
    const [read, ...unread] = [10, 20, 30, 40].map((ts) => from('ann', ts));
    const all = [read!, ...unread];
    ann.history.setActive(true);
    history(all.slice(0, 1), { hasMore: false });
    ann.history.see(read!.id);
    ann.history.see(null);
    for (const message of unread) dm(message);
    again();
    const summary = { kind: 'dm', id: 'ann', unread: 3, mentionUnread: 0, lastActivityTs: 40 };
    dms.handle({ type: 'conversation-list', conversations: [summary] });
    history(all.slice(2));
    expect(last()).toMatchObject({ before: 30 });
    ann.history.jumpTo?.(all[hit]!.id);
    history([all[hit]!], { aroundId: all[hit]!.id, hasMoreNewer });
    history(all.slice(0, 2), { before: 30, hasMore: false });
    expect(dms.api.unread.get('ann')).toBe(3);
  });

  test('badges stay away from what was read here, as long as nothing newer came', () => {
    const counted = (lastActivityTs: number, unread = 2) => {
      const summary = { kind: 'dm', id: 'ann', unread, mentionUnread: unread, lastActivityTs };
      dms.handle({ type: 'conversation-list', conversations: [summary] });
      return [dms.api.unread.get('ann') ?? 0, dms.api.mentionUnread.get('ann') ?? 0];
    };
    expect(counted(20)).toEqual([2, 2]);
    ann.markRead(20);
    again();
    expect([counted(20), sent]).toEqual([[0, 0], [{ type: 'dm-read', withUserId: 'ann', upToTs: 20 }]]);
    expect(counted(30, 3)).toEqual([3, 3]);
    history([from('ann', 20), from('ann', 30)]);
    expect([dms.api.unread.get('ann'), dms.api.mentionUnread.get('ann') ?? 0]).toEqual([1, 0]);
  });
});

test('a deleted message leaves nothing of its text, in no quote and not in the list of conversations', () => {
  const newest = () => ann.newest;
  const [one, two] = [from('ann', 10, { body: 'one' }), from('ann', 20, { body: 'two' })];
  const answer = from(ME, 30, { replyTo: { id: two.id, body: 'two' } });
  history([one, two, answer]);
  expect(newest()).toEqual(answer);
  dms.handle({ type: 'dm-deleted', messageId: two.id });
  expect(ann.history.messages.at(-1)?.replyTo).toEqual({ id: two.id, deleted: true });
  dms.handle({ type: 'dm-deleted', messageId: answer.id });
  expect(newest()).toEqual(one);
  dms.handle({ type: 'dm-edited', messageId: one.id, fromUserId: 'ann', body: 'better', editedAt: 40 });
  expect(newest()?.body).toBe('better');
});

test('after a deletion, the list shows no text from before others that were missed', () => {
  const [old, missed, gone] = [10, 20, 30].map((ts) => from('ann', ts)) as [
    ChatMessage,
    ChatMessage,
    ChatMessage,
  ];
  dm(old);
  dms.handle({ type: 'auth-ok', features: {} });
  const lastMessage = { body: 'missed', fromUserId: 'ann' };
  const summary = { kind: 'dm', id: 'ann', unread: 2, mentionUnread: 0, lastActivityTs: 20, lastMessage };
  dms.handle({ type: 'conversation-list', conversations: [summary] });
  dm(gone);
  dms.handle({ type: 'dm-deleted', messageId: gone.id, withUserId: 'ann' });
  expect([ann.newest, last()]).toEqual([null, { type: 'dm-history-req', withUserId: 'ann' }]);
  history([old, missed]);
  expect(ann.newest).toEqual(missed);
});

test.each([
  [[], 10],
  [[20, 30], 30],
])(
  'a message deleted after a break, in which others came or went, leaves the list (%j)',
  (left, lastActivityTs) => {
    const [gone, next] = [from('ann', 10), from('ann', 20)];
    dm(gone);
    dm(next);
    dms.handle({ type: 'auth-ok', features: {} });
    const unread = left.length + 1;
    const lastMessage = { body: 'Hello', fromUserId: 'ann' };
    const summary = { kind: 'dm', id: 'ann', unread, mentionUnread: 0, lastActivityTs, lastMessage };
    dms.handle({ type: 'conversation-list', conversations: [summary] });
    dms.handle({ type: 'dm-deleted', messageId: gone.id, fromUserId: 'ann' });
    expect([ann.newest, last()]).toEqual([null, { type: 'dm-history-req', withUserId: 'ann' }]);
    history(
      left.map((ts) => from('ann', ts)),
      { hasMore: false },
    );
    expect(ann.unread).toBe(left.length);
  },
);

test('a page from before a deletion and a new message lowers no unread count', () => {
  const lastMessage = { body: 'Hello', fromUserId: 'ann' };
  dms.handle({
    type: 'conversation-list',
    conversations: [{ kind: 'dm', id: 'ann', unread: 0, mentionUnread: 0, lastActivityTs: 10, lastMessage }],
  });
  const [read, ...news] = [10, 20, 30].map((ts) => from('ann', ts, { body: ts === 10 ? 'Hello' : '' }));
  news.forEach(dm);
  dms.handle({ type: 'dm-deleted', messageId: read!.id, fromUserId: 'ann' });
  history([read!, news[0]!], { hasMore: false });
  expect(ann.unread).toBe(2);
});

test('a message deleted before it was read is unread no longer, one that was read changes no count', () => {
  const counts = () => [dms.api.unread.get('ann') ?? 0, dms.api.mentionUnread.get('ann') ?? 0];
  const mentions = [{ userId: ME, name: 'Me' }];
  const [read, one, two] = [from('ann', 10, { mentions }), from('ann', 20, { mentions }), from('ann', 30)];
  dm(read);
  ann.markRead(10);
  dm(one);
  dm(two);
  expect(counts()).toEqual([2, 1]);
  const remove = ({ id }: ChatMessage) =>
    dms.handle({ type: 'dm-deleted', messageId: id, withUserId: 'ann' });
  remove(read);
  expect(counts()).toEqual([2, 1]);
  remove(one);
  expect(counts()).toEqual([1, 0]);
  remove(two);
  expect(counts()).toEqual([0, 0]);
});

test.each([
  ['the last one', [10], 0],
  ['the last one, after which another came', [10, 30], 1],
  ['one from before', [10, 20], 1],
])('of unread messages that were never loaded, %s is deleted', (_which, left, unread) => {
  const lastMessage = { body: 'oops', fromUserId: 'ann' };
  const summary = { kind: 'dm', id: 'ann', unread: 1, mentionUnread: 0, lastActivityTs: 20, lastMessage };
  dms.handle({ type: 'conversation-list', conversations: [summary] });
  const messages = left.map((ts) => from('ann', ts));
  for (const message of messages) if (message.ts > 20) dm(message);
  sent.length = 0;
  dms.handle({ type: 'dm-deleted', messageId: 'x', withUserId: 'ann' });
  expect(sent).toEqual([{ type: 'dm-history-req', withUserId: 'ann' }]);
  history(messages);
  history(messages);
  expect(dms.api.unread.get('ann') ?? 0).toBe(unread);
});

test.each([
  ['the last one', [2], [1, 1]],
  ['both', [1, 2], [0, 0]],
  ['one that was read, and the first one', [0, 1], [1, 0]],
])('of unread messages that were loaded before the line broke, %s is deleted', (_which, deleted, left) => {
  const mentions = [{ userId: ME, name: 'Me' }];
  const messages = [from('ann', 10), from('ann', 20, { mentions }), from('ann', 30)];
  for (const message of messages) dm(message);
  dms.handle({ type: 'auth-ok', features: {} });
  const summary = { kind: 'dm', id: 'ann', unread: 2, mentionUnread: 1, lastActivityTs: 30 };
  dms.handle({ type: 'conversation-list', conversations: [summary] });
  for (const at of deleted) {
    dms.handle({ type: 'dm-deleted', messageId: messages[at]!.id, withUserId: 'ann' });
  }
  expect(last()).toEqual({ type: 'dm-history-req', withUserId: 'ann' });
  history([from('ann', 5), ...messages.filter((_, at) => !deleted.includes(at))]);
  expect([dms.api.unread.get('ann') ?? 0, dms.api.mentionUnread.get('ann') ?? 0]).toEqual(left);
});

describe('a message deleted after a break, before the newest page has come,', () => {
  const lastMessage = { body: 'Bye', fromUserId: 'ann' };
  const removeLast = (messageId: string, counts: object) => {
    dms.handle({ type: 'auth-ok', features: {} });
    const summary = { kind: 'dm', id: 'ann', mentionUnread: 0, ...counts, lastActivityTs: 30, lastMessage };
    dms.handle({ type: 'conversation-list', conversations: [summary] });
    dms.handle({ type: 'dm-deleted', messageId, fromUserId: 'ann' });
  };

  test('leaves the unread count only once, also where others were read on this device', () => {
    const [read, unread, gone] = [from('ann', 10), from('ann', 20), from('ann', 30)];
    for (const message of [read, unread, gone]) dm(message);
    ann.markRead(10);
    removeLast(gone.id, { unread: 2 });
    history([read, unread]);
    expect(ann.unread).toBe(1);
  });

  test.each([1, 2])(
    'takes its mention with it, and nothing that was read is notified (%i unread)',
    (unread) => {
      const mentions = [{ userId: ME, name: 'Me' }];
      dms.handle({ type: 'conversation-list', conversations: [] });
      removeLast('gone', { unread, mentionUnread: 1 });
      history([from('ann', 10, { mentions }), from('ann', 20)]);
      expect([ann.unread, ann.mentionUnread]).toEqual([unread - 1, 0]);
      expect(onDirectMessage).toHaveBeenCalledTimes(unread - 1);
    },
  );
});

test('a text that only the list of conversations gave is shown no more once it may have changed', () => {
  const summary = (id: string) => ({
    kind: 'dm',
    id,
    unread: 0,
    mentionUnread: 0,
    lastActivityTs: 10,
    lastMessage: { body: 'old', fromUserId: id },
  });
  dms.handle({ type: 'conversation-list', conversations: [summary('ann'), summary('ben')] });
  sent.length = 0;
  dms.handle({ type: 'dm-edited', messageId: 'x', fromUserId: 'ann', body: 'new', editedAt: 40 });
  expect([[...dms.api.newest], sent]).toEqual([
    [['ann', null]],
    [{ type: 'dm-history-req', withUserId: 'ann' }],
  ]);
  const edited = from('ann', 10, { body: 'new' });
  history([edited]);
  expect(ann.newest).toEqual(edited);
});

test('edits, reactions, pins, deletions and receipts reach the loaded message', () => {
  const mine = from(ME, 10);
  history([mine], { readUpTo: 0 });
  const now = () => ann.history.messages.at(0);
  dms.handle({ type: 'dm-edited', messageId: mine.id, fromUserId: ME, body: 'Better', editedAt: 20 });
  dms.handle({ type: 'dm-reaction', messageId: mine.id, userId: 'ann', emoji: '👍', add: true });
  dms.handle({ type: 'dm-pins', withUserId: 'ann', messages: [] });
  dms.handle({
    type: 'dm-pinned',
    withUserId: 'ann',
    messageId: mine.id,
    userId: 'ann',
    pinned: true,
    pinnedAt: 30,
  });
  dms.handle({ type: 'dm-receipt', byUserId: 'ann', state: 'delivered', upToTs: 12 });
  expect(now()).toMatchObject({
    body: 'Better',
    pinnedBy: 'ann',
    deliveredAt: 12,
    reactions: [{ emoji: '👍' }],
  });
  dms.handle({ type: 'dm-edited', messageId: mine.id, fromUserId: ME, body: 'Best', editedAt: 31 });
  expect(ann.pins.records).toMatchObject([{ body: 'Best', pinnedBy: 'ann' }]);
  for (const [upToTs, readAt] of [
    [10, 40],
    [5, 50],
  ]) {
    dms.handle({ type: 'dm-receipt', byUserId: 'ann', state: 'read', upToTs, readAt });
  }
  expect([ann.reads?.get('ann'), ann.readAt]).toEqual([10, 40]);
  dms.handle({ type: 'dm-deleted', messageId: mine.id });
  expect([now(), ann.pins.records]).toEqual([undefined, []]);
});

test('typing clears by itself, each new sign of it anew', async () => {
  const typing = (isTyping: boolean) => dms.handle({ type: 'dm-typing', fromUserId: 'ann', isTyping });
  typing(true);
  await clock.advance(5000);
  typing(true);
  await clock.advance(5000);
  expect(ann.typing?.get('ann')).toBe(true);
  await clock.advance(1000);
  expect(ann.typing?.get('ann')).toBe(false);
});

test('after a reset nothing is left, but what the outbox keeps', () => {
  ann.send('one');
  dm(from('ann', 1));
  dms.reset();
  expect([ann.history.messages, ann.unsent.sends, ann.unread]).toEqual([[], [], 0]);
  expect(line.kept.open).toHaveLength(1);
});

describe('a group', () => {
  let groups: GroupSync;
  let crew: Chat;
  const onGroupMessage = vi.fn();
  const onGroupCreated = vi.fn();
  const group = (id: string) => ({
    id,
    name: id,
    ownerId: ME,
    members: [{ userId: 'ann', displayName: 'Ann' }],
  });
  const say = (ts: number, more: Partial<ChatMessage> = {}) =>
    groups.handle({ type: 'group-message', message: { ...from('ann', ts), groupId: 'g', ...more } });

  beforeEach(() => {
    onGroupMessage.mockClear();
    onGroupCreated.mockClear();
    groups = createGroupSync({
      ...line,
      clock,
      selfId: () => ME,
      blockedIds: () => new Set(['bad']),
      isLive: () => live,
      onGroupMessage,
      onGroupCreated,
    });
    crew = createChat(groups.threads, { kind: 'group', id: 'g' });
    groups.handle({ type: 'auth-ok', features: { chatSendNonce: true } });
    groups.handle({ type: 'group-list', groups: [group('g')] });
  });
  afterEach(() => groups.dispose());

  test('counts blocked people without a word of them, and is silent while it is read', () => {
    say(1);
    say(2, { fromUserId: 'bad', mentions: [{ userId: ME, name: 'Me' }] });
    expect([crew.unread, crew.mentionUnread]).toEqual([2, 0]);
    crew.history.setActive(true);
    const message = from('ann', 2);
    groups.handle({ type: 'group-history', groupId: 'g', messages: [message], hasMore: false });
    crew.history.see(message.id);
    say(3);
    crew.history.see(crew.history.messages.at(-1)!.id);
    expect(crew.unread).toBe(0);
    expect(onGroupMessage).toHaveBeenCalledTimes(1);
  });

  test('shows a text that is too large to be sent as failed', () => {
    crew.send('x'.repeat(600_000));
    expect(crew.unsent.sends).toMatchObject([{ failed: 'too-long' }]);
    expect(sent.some((f) => f.type === 'group-send')).toBe(false);
  });

  test('is reported as created only to who created it, also after a refusal', () => {
    groups.api.createGroup(['ann'], 'New');
    groups.handle({ type: 'group-error', error: 'no-members' });
    groups.handle({ type: 'group-upsert', group: group('theirs') });
    expect(onGroupCreated).not.toHaveBeenCalled();
    groups.api.createGroup(['ann'], 'New');
    groups.handle({ type: 'group-upsert', group: group('mine') });
    expect(onGroupCreated).toHaveBeenCalledTimes(1);
  });

  test('that the person is added to is asked once for what was said before', () => {
    sent.length = 0;
    for (const id of ['g', 'theirs', 'theirs']) groups.handle({ type: 'group-upsert', group: group(id) });
    expect(sent).toEqual([{ type: 'group-history-req', groupId: 'theirs' }]);
  });

  test.each([
    ['with', { body: 'Hello', fromUserId: 'ann' }],
    ['without', undefined],
  ])(
    'uses the read mark to tell whether a deleted message was unread, in a list %s texts',
    (_, lastMessage) => {
      const summary = {
        kind: 'group',
        id: 'g',
        unread: 2,
        mentionUnread: 0,
        lastActivityTs: 30,
        lastMessage,
      };
      groups.handle({ type: 'conversation-list', conversations: [summary] });
      groups.handle({ type: 'group-deleted', groupId: 'g', messageId: 'x' });
      expect(last()).toEqual({ type: 'group-history-req', groupId: 'g' });
      const messages = [from('ann', 10), from('ann', 30)];
      const reads = [{ userId: ME, upToTs: 10 }];
      groups.handle({ type: 'group-history', groupId: 'g', messages, hasMore: true, reads });
      expect(crew.unread).toBe(1);
    },
  );

  test('doesn’t show the text from before an edit, though the frame doesn’t say whose message it was', () => {
    const lastMessage = { body: 'Old', fromUserId: 'ann' };
    const summary = { kind: 'group', id: 'g', unread: 0, mentionUnread: 0, lastActivityTs: 30, lastMessage };
    groups.handle({ type: 'conversation-list', conversations: [summary] });
    groups.handle({ type: 'group-edited', groupId: 'g', messageId: 'x', body: 'New', editedAt: 40 });
    expect([crew.newest, last()]).toEqual([null, { type: 'group-history-req', groupId: 'g' }]);
  });

  test('takes everything with it when it is gone', () => {
    say(1);
    crew.send('Hi');
    groups.handle({ type: 'group-call-state', groupId: 'g', participantIds: ['ann'] });
    groups.handle({ type: 'group-removed', groupId: 'g' });
    const { all, unread, newest, unsent, calls } = groups.api;
    expect([all, unread, newest, unsent, calls].map((m) => m.size)).toEqual([0, 0, 0, 0, 0]);
  });
});
