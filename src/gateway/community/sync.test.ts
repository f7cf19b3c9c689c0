import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createFakeClock, type FakeClock } from '../../platform/doubles/clock';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import { createChat } from '../chats/chat';
import type { Frame } from '../contracts';
import { createOpenLine } from '../doubles/openLine';
import {
  type CommunitySync,
  type CommunitySyncOptions,
  createCommunitySync,
  KIND_NOT_SUPPORTED,
} from './sync';

const ME = 'me';
const FEATURES = { chatSendNonce: true, jumpToMessage: true };

let clock: FakeClock;
let sent: Frame[];
let line: ReturnType<typeof createOpenLine>;
let sync: CommunitySync;
const told = {
  onChannelMessage: vi.fn(),
  onCommunityCreated: vi.fn(),
  onUnsentGone: vi.fn(),
  onCommunityError: vi.fn(),
} satisfies Partial<CommunitySyncOptions>;

beforeEach(() => {
  clock = createFakeClock();
  line = createOpenLine(clock);
  sent = line.sent;
  vi.clearAllMocks();
  sync = createCommunitySync({
    ...told,
    clock,
    send: line.send,
    sends: line.sends,
    selfId: () => ME,
    blockedIds: () => new Set(['bad']),
    isLive: () => true,
    hearsOfMissed: () => true,
  });
  sync.handle({ type: 'auth-ok', features: FEATURES });
  list(community('c'));
  sent.length = 0;
});
afterEach(() => sync.dispose());

const chat = (id = 'c1') => createChat(sync.threads, { kind: 'channel', id, communityId: 'c' });

const channel = (id: string, more: object = {}) => ({ id, name: id, kind: 'text', position: 0, ...more });
const community = (id: string, more: object = {}) => ({
  id,
  name: id,
  kind: 'social',
  ownerId: 'ann',
  channels: [channel(`${id}1`), channel(`${id}2`)],
  roles: [],
  myPerms: { community: 3, channels: { [`${id}1`]: 1 } },
  ...more,
});
const member = (userId: string, more: object = {}) => ({
  userId,
  displayName: `Name of ${userId}`,
  roleIds: ['r1', 'r2'],
  status: 'offline',
  lastSeen: null,
  customStatus: null,
  ...more,
});
const list = (...communities: object[]) => sync.handle({ type: 'community-list', communities });
const roster = (...members: object[]) => sync.handle({ type: 'community-roster', communityId: 'c', members });
const asked = (type: string) => sent.filter((f) => f.type === type).length;

let ids = 0;
const message = (ts: number, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: `m${++ids}`,
  ts,
  fromUserId: 'ann',
  body: 'Hello',
  communityId: 'c',
  channelId: 'c1',
  ...more,
});
const say = (ts: number, more?: Partial<ChatMessage>) => {
  const said = message(ts, more);
  sync.handle({ type: 'channel-message', message: said });
  return said;
};
const history = (messages: ChatMessage[], more: object = {}) =>
  sync.handle({ type: 'channel-history', channelId: 'c1', messages, hasMore: true, ...more });

test.each([
  ['offline', true, 1],
  ['as the line died', false, 0],
])('a channel read %s is reported as read again, and only newer messages count', (_when, down, mentions) => {
  const counted = (unread: number) =>
    list(community('c', { channels: [channel('c1', { unread, mentionUnread: mentions })] }));
  counted(2);
  line.state.down = down;
  chat().markRead(20);
  line.state.down = false;
  // The first connection breaks before the history comes, and the server may answer a mark with another list.
  for (const lists of [1, 2]) {
    sync.handle({ type: 'auth-ok', features: FEATURES });
    sent.length = 0;
    for (let i = 0; i < lists; i++) counted(3);
    expect([sync.api.unread.get('c1'), sent]).toEqual([
      3,
      [
        { type: 'channel-read', communityId: 'c', channelId: 'c1', upToTs: 20 },
        { type: 'channel-history-req', communityId: 'c', channelId: 'c1' },
      ],
    ]);
  }
  history([message(10), message(20), message(30)]);
  expect([sync.api.unread.get('c1'), sync.api.mentionUnread.get('c1') ?? 0]).toEqual([1, 0]);
  counted(1);
  expect(asked('channel-history-req')).toBe(1);
  // The server makes the next list before it hears of this mark.
  chat().markRead(30);
  counted(1);
  expect(asked('channel-history-req')).toBe(2);
  history([message(20), message(30)]);
  expect(sync.api.unread.get('c1') ?? 0).toBe(0);
  // So it does on the next connection, where a page comes first.
  chat().markRead(40);
  sync.handle({ type: 'auth-ok', features: FEATURES });
  const newer = say(50);
  history([message(40), newer]);
  counted(2);
  history([message(40), newer]);
  expect([sync.api.unread.get('c1'), asked('channel-history-req')]).toEqual([1, 3]);
});

describe('communities', () => {
  test('a new one answers this device’s request to create or join one, and nothing else does', () => {
    const upsert = (id: string, more = {}) =>
      sync.handle({ type: 'community-upsert', community: community(id, more) });
    upsert('added');
    sync.api.createCommunity('Mine', 'company');
    upsert('c');
    sync.handle({ type: 'community-error', error: 'No' });
    upsert('theirs');
    expect(told.onCommunityCreated).not.toHaveBeenCalled();

    sync.api.createCommunity('Mine', 'company');
    upsert('mine');
    sync.api.acceptCommunityInvite('code');
    upsert('joined', { kind: 'company' });
    sync.api.createCommunity('Made while the line broke');
    list(community('c'), community('missed'));
    expect(told.onCommunityCreated.mock.calls.map(([c, created]) => [c.id, created])).toEqual([
      ['mine', true],
      ['joined', false],
      ['missed', true],
    ]);
    expect(told.onCommunityError.mock.calls).toEqual([['No'], [KIND_NOT_SUPPORTED]]);
  });

  test('each new one answers the request that fits it, and a late one is reported as late', async () => {
    sync.api.createCommunity('Mine', 'company');
    sync.api.acceptCommunityInvite('code');
    await clock.advance(4000);
    const arrive = (id: string, ownerId: string) =>
      sync.handle({ type: 'community-upsert', community: community(id, { ownerId, kind: 'company' }) });
    arrive('joined', 'ann');
    sync.handle({ type: 'community-error', error: 'No', for: 'sick-report' });
    await clock.advance(2000);
    arrive('mine', ME);
    expect(told.onCommunityCreated.mock.calls.map(([{ id }, ...how]) => [id, ...how])).toEqual([
      ['joined', false, true],
      ['mine', true, false],
    ]);
  });

  test('one that is gone leaves nothing behind', () => {
    chat().history.setActive(true);
    sync.api.sendVoiceJoin('c', 'c2');
    roster(member('ann'));
    say(1, { channelId: 'c2' });
    chat().send('Hi');
    sync.handle({ type: 'voice-state', channelId: 'c2', participantIds: [ME] });
    sync.handle({ type: 'channel-overrides', channelId: 'c1', overrides: [] });
    sync.handle({ type: 'community-bans', communityId: 'c', bans: [] });
    for (const reason of ['already-member', 'locked-out']) {
      sync.handle({ type: 'community-invite-info', code: reason, valid: false, communityId: 'c', reason });
    }
    for (const communityId of ['c', 'other']) {
      sync.handle({ type: 'community-invite-info', code: communityId, valid: true, communityId });
    }
    sync.handle({ type: 'community-removed', communityId: 'c' });
    const left = Object.entries(sync.api).filter(
      ([, v]) => typeof v === 'object' && 'size' in v && v.size !== 0,
    );
    expect(left.map(([name]) => name)).toEqual(['inviteInfoByCode']);
    expect([...sync.api.inviteInfoByCode.keys()]).toEqual(['locked-out', 'other']);
    sent.length = 0;
    sync.handle({ type: 'auth-ok', features: FEATURES });
    expect(sent).toEqual([]);
  });

  test('a refusal reaches the handler that claimed it, else the general one', () => {
    const [first, second] = [vi.fn(), vi.fn()];
    const refuse = (ref?: string) =>
      sync.handle({ type: 'community-error', for: 'leave-request', error: 'No', ...(ref ? { ref } : {}) });
    const release = sync.api.claimError('leave-request', 'r', first);
    sync.api.claimError('leave-request', 'r', second);
    release();
    sync.reset();
    refuse();
    refuse('r');
    refuse('r');
    expect([first, second, told.onCommunityError].map((f) => f.mock.calls.length)).toEqual([0, 1, 2]);
  });

  test('an invite that was refused is looked at again, since its cards still offer it', () => {
    sync.handle({ type: 'community-invite-info', code: 'x', valid: true });
    sync.api.acceptCommunityInvite('x');
    sync.handle({ type: 'community-error', for: 'community-invite-accept', ref: 'x', error: 'No' });
    expect([asked('community-invite-peek'), sync.api.inviteInfoByCode.get('x')?.valid]).toEqual([1, true]);
    sync.handle({ type: 'community-invite-info', code: 'x', valid: false, reason: 'full' });
    expect(sync.api.inviteInfoByCode.get('x')).toMatchObject({ valid: false, reason: 'full' });
  });

  test('an invite is looked at again only when its answer is missing, slow or expired', async () => {
    const look = () => sync.api.ensureInvitePreview('x');
    const answer = (more: object) => sync.handle({ type: 'community-invite-info', code: 'x', ...more });
    look();
    look();
    expect(asked('community-invite-peek')).toBe(1);
    await clock.advance(8000);
    look();
    expect(asked('community-invite-peek')).toBe(2);
    answer({ valid: false, reason: 'locked-out', lockedUntil: clock.now() + 1000 });
    look();
    expect(asked('community-invite-peek')).toBe(2);
    await clock.advance(1000);
    look();
    expect(asked('community-invite-peek')).toBe(3);
    sync.handle({ type: 'auth-ok', features: FEATURES });
    expect(asked('community-invite-peek')).toBe(4);
    // Somebody who was banned may be let in by now.
    answer({ valid: false, reason: 'banned' });
    look();
    expect(asked('community-invite-peek')).toBe(5);
    answer({ valid: true });
    look();
    sync.handle({ type: 'auth-ok', features: FEATURES });
    expect(asked('community-invite-peek')).toBe(5);
  });

  test('an older page of the log joins only the page it follows', () => {
    const page = (ids: string[], more: object = {}) =>
      sync.handle({
        type: 'community-audit',
        communityId: 'c',
        entries: ids.map((id) => ({ id, ts: 1 })),
        more: true,
        ...more,
      });
    page(['a', 'b']);
    page(['c'], { beforeId: 'b', more: false });
    page(['x'], { beforeId: 'b' });
    page(['y'], { beforeId: 'c', action: 'ban' });
    const pages = sync.api.audit.get('c');
    expect([...pages!.keys()]).toEqual(['']);
    expect(pages!.get('')).toMatchObject({ entries: [{ id: 'a' }, { id: 'b' }, { id: 'c' }], more: false });
  });
});

describe('members', () => {
  const held = (userId: string) => sync.api.rosters.get('c')?.get(userId);

  test('follow presence, roles and comings and goings, once their roster is loaded', () => {
    const delta = (more: object) =>
      sync.handle({ type: 'community-member-delta', communityId: 'c', ...more });
    delta({ added: [member('ann')] });
    expect(sync.api.rosters.size).toBe(0);

    roster(member('ann'), member('ben', { roleIds: ['r2'] }));
    const ben = held('ben');
    const before = sync.api;
    const presence = { type: 'presence', userId: 'ann', status: 'busy', lastSeen: 5, customStatus: null };
    sync.handle({ ...presence, userId: 'stranger' });
    expect(sync.api).toBe(before);
    sync.handle(presence);
    sync.handle({ type: 'community-role-removed', communityId: 'c', roleId: 'r1' });
    expect(held('ann')).toMatchObject({ status: 'busy', lastSeen: 5, roleIds: ['r2'] });
    expect(held('ben')).toBe(ben);
    expect(before.rosters.get('c')?.get('ann')?.status).toBe('offline');

    delta({ added: [member('cat')], removedIds: ['ann'] });
    expect([...sync.api.rosters.get('c')!.keys()]).toEqual(['ben', 'cat']);
  });

  test('are asked for again after a break, at each opening until they arrive', () => {
    const open = () => chat().history.setActive(true);
    sync.api.requestRoster('c');
    sync.api.requestRoster('c');
    expect(asked('community-roster-req')).toBe(1);
    roster(member('ann'));
    open();
    expect(asked('community-roster-req')).toBe(1);
    sync.handle({ type: 'auth-ok', features: FEATURES });
    open();
    open();
    expect(asked('community-roster-req')).toBe(4);
    roster(member('ann'));
    open();
    expect(asked('community-roster-req')).toBe(4);
  });

  test('are asked for after each break until the first answer', () => {
    sync.api.requestRoster('c');
    for (const count of [2, 3]) {
      sync.handle({ type: 'auth-ok', features: FEATURES });
      expect(asked('community-roster-req')).toBe(count);
    }
  });

  test('of a company are asked for right after a break: their roles decide who can approve what', () => {
    list(community('c', { kind: 'company' }));
    roster(member('ann'));
    sync.handle({ type: 'auth-ok', features: FEATURES });
    expect(asked('community-roster-req')).toBe(1);
    // Once, also if an earlier request was lost.
    sync.api.requestRoster('c');
    sync.handle({ type: 'auth-ok', features: FEATURES });
    expect(asked('community-roster-req')).toBe(3);
  });
});

describe('channels', () => {
  const counts = (id = 'c1') => [sync.api.unread.get(id) ?? 0, sync.api.mentionUnread.get(id) ?? 0];
  /** The person sees the newest message of the channel. */
  const look = (channelId: string) => {
    const place = { communityId: 'c', channelId };
    const message = { ...place, id: 'newest', ts: 9, fromUserId: 'ann', body: 'Hi' };
    chat(channelId).history.setActive(true);
    sync.handle({ type: 'channel-history', ...place, messages: [message], hasMore: false });
    chat(channelId).history.see(message.id);
  };
  const toMe = { mentions: [{ userId: ME, name: 'Me' }] };

  test('no longer count a deleted mention that lies far back among the unread messages', () => {
    list(community('c', { channels: [channel('c1', { unread: 3, mentionUnread: 2 })] }));
    sync.handle({ type: 'channel-deleted', channelId: 'c1', messageId: 'gone' });
    expect(sent.at(-1)).toEqual({ type: 'channel-history-req', communityId: 'c', channelId: 'c1' });
    history([message(30)]);
    expect([sent.at(-1), counts()]).toMatchObject([{ communityId: 'c', before: 30 }, [3, 2]]);
    history([message(10, toMe), message(20)], { before: 30 });
    expect(counts()).toEqual([3, 1]);
  });

  test('wait a moment for the name of somebody who has just written', async () => {
    const names = () => told.onChannelMessage.mock.calls.map(([, , name]) => name);
    say(1);
    say(2);
    const { id } = say(3);
    sync.handle({ type: 'channel-deleted', channelId: 'c1', messageId: id });
    expect([names(), asked('community-roster-req')]).toEqual([[], 1]);
    roster(member('ann'));
    expect(names()).toEqual(['Name of ann', 'Name of ann']);
    sync.reset();
    list(community('c'));
    say(3);
    await clock.advance(3000);
    expect(names()[2]).toBe('Someone');
  });

  test('alert by the name of who wrote, and keep silent of the blocked and of what is in view', () => {
    list(community('c', { bots: [{ botId: 'b1', name: 'Helper', permissions: 0 }] }));
    roster(member('ann'));
    say(1, toMe);
    say(2, { fromUserId: 'b1', fromKind: 'bot' });
    say(3, { fromUserId: 'b2', fromKind: 'bot' });
    say(4, { fromUserId: 'bad', ...toMe });
    expect(counts()).toEqual([4, 1]);
    look('c1');
    expect(counts()).toEqual([0, 0]);
    say(5);
    chat().history.see(null);
    say(6, { fromUserId: 'gone' });
    expect(counts()).toEqual([1, 0]);
    expect(told.onChannelMessage.mock.calls.map(([, , name, mention]) => [name, mention])).toEqual([
      ['Name of ann', true],
      ['Helper (bot)', false],
      ['Deleted bot', false],
      ['Someone', false],
    ]);
  });

  test('alert only once to a mention that was read, even if the server still counts it after a break', () => {
    const read = say(10, toMe);
    chat().markRead(read.ts);
    sync.handle({ type: 'auth-ok', features: FEATURES });
    list(community('c', { channels: [channel('c1', { unread: 1, mentionUnread: 1 })] }));
    roster(member('ann'));
    history([read]);
    expect(told.onChannelMessage).toHaveBeenCalledOnce();
  });

  test('take their counts from the server’s list, after which a read mark is sent again once', () => {
    const listed = () =>
      list(
        community('c', {
          channels: [
            channel('c1', { unread: 2, mentionUnread: 5 }),
            channel('c2', { unread: 1, mentionUnread: 1 }),
          ],
        }),
      );
    look('c2');
    listed();
    expect([counts('c1'), counts('c2')]).toEqual([
      [2, 2],
      [0, 0],
    ]);
    chat().markRead(9);
    chat().markRead(9);
    // The server may answer a mark with another list.
    for (let i = 0; i < 3; i++) listed();
    chat().markRead(9);
    expect(sent.filter((f) => f.type === 'channel-read' && f.channelId === 'c1')).toEqual(
      Array(2).fill({ type: 'channel-read', communityId: 'c', channelId: 'c1', upToTs: 9 }),
    );
    listed();
    sync.handle({ type: 'channel-pruned', channelId: 'c1', before: 0, unread: 1 });
    expect(counts()).toEqual([1, 1]);
  });

  test('send with a row that fails and is sent anew, and without one to a server that echoes nothing', () => {
    const rows = () => chat().unsent.sends;
    chat().send('Hi', { replyToId: 'r' });
    const { nonce } = rows()[0]!;
    const frame = { type: 'channel-send', communityId: 'c', channelId: 'c1', body: 'Hi', replyToId: 'r' };
    expect(sent).toEqual([{ ...frame, clientNonce: nonce }]);
    sync.handle({ type: 'channel-rejected', clientNonce: nonce, reason: 'rate-limited' });
    expect(rows()[0]?.failed).toBe('rate-limited');
    chat().unsent.retry(nonce);
    const again = rows()[0]!.nonce;
    expect(sent.at(-1)).toEqual({ ...frame, clientNonce: again });
    say(9, { fromUserId: ME, clientNonce: again });
    expect([rows().length, ...counts()]).toEqual([0, 0, 0]);
    sync.handle({ type: 'auth-ok', features: {} });
    chat().send('Hi');
    expect(rows()).toEqual([]);
    expect(sent.at(-1)).not.toHaveProperty('clientNonce');
  });

  test('that are taken away while a text is on its way to them cause a notice', () => {
    const notices = () => told.onUnsentGone.mock.calls.splice(0).length;
    for (const channelId of ['c1', 'c2']) chat(channelId).send('Hi');
    list(community('c', { channels: [channel('c2')] }));
    expect(notices()).toBe(1);
    sync.handle({ type: 'community-removed', communityId: 'c' });
    expect(notices()).toBe(1);
    list();
    sync.reset();
    expect(notices()).toBe(0);
  });

  test('forget what they no longer keep, and the quotes of it', () => {
    const day = 86_400_000;
    const now = clock.now();
    const old = message(now - 2 * day);
    const young = message(now - day, { replyTo: { id: old.id, fromUserId: 'ann', body: 'Hello' } });
    history([old, young]);
    sync.handle({ type: 'channel-pins', channelId: 'c1', messages: [old] });
    sync.handle({ type: 'community-upsert', community: community('c', { channelRetentionDays: 1 }) });
    expect(chat().history.messages).toEqual([{ ...young, replyTo: { id: old.id, deleted: true } }]);
    expect([chat().pins.records, chat().history.hasMore]).toEqual([[], false]);
    sync.handle({ type: 'channel-pruned', channelId: 'c1', before: now });
    expect(chat().history.messages).toEqual([]);
  });
});

test('fields without a value are left out of a frame, unless the value is nought or an empty list', () => {
  const { api } = sync;
  api.removeCommunityMember('c', 'u');
  api.removeCommunityMember('c', 'u', 0);
  api.installCommunityBot('c', 'b', 1, []);
  api.requestCommunityAudit('c', { ts: 5, id: 'e' }, '');
  api.createRole('c', 'Crew');
  expect(sent.map((f) => JSON.stringify(f))).toEqual([
    '{"type":"community-remove-member","communityId":"c","userId":"u"}',
    '{"type":"community-remove-member","communityId":"c","userId":"u","lockoutMs":0}',
    '{"type":"community-bot-install","communityId":"c","botId":"b","permissions":1,"channelIds":[]}',
    '{"type":"community-audit-req","communityId":"c","beforeTs":5,"beforeId":"e"}',
    '{"type":"community-role-create","communityId":"c","name":"Crew"}',
  ]);
});
