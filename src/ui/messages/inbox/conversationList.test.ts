import { expect, test } from 'vitest';
import type { CallEvent } from '../../../vocabulary/callRows';
import type { ChatMessage } from '../../../vocabulary/chat/messages';
import type { PendingSend } from '../../../vocabulary/chat/pendingRows';
import type { ConversationSummary, Friend, Group } from '../../../vocabulary/people/people';
import {
  buildConversationList,
  type ConversationListInput,
  conversationListBuilder,
  conversationRowKey,
} from './conversationList';

const friend = (userId: string, displayName = userId): Friend => ({
  userId,
  displayName,
  username: `${displayName}#0001`,
  status: 'online',
  lastSeen: null,
  mobile: false,
  customStatus: null,
});
const group = (id: string, name: string): Group => ({ id, name, ownerId: 'me', members: [] });
const said = (ts: number, body: string, fromUserId = 'ann'): ChatMessage => ({
  id: `${ts}`,
  ts,
  fromUserId,
  body,
});
const missed = (ts: number): CallEvent => ({
  id: `${ts}`,
  ts,
  callerId: 'ann',
  calleeId: 'me',
  outcome: 'missed',
  kind: 'voice',
  durationSec: 0,
});
const listed = (
  kind: 'dm' | 'group',
  id: string,
  lastActivityTs: number,
  body?: string,
): ConversationSummary => ({
  kind,
  id,
  lastActivityTs,
  unread: 9,
  mentionUnread: 9,
  ...(body ? { lastMessage: { body, fromUserId: 'ben' } } : {}),
});

const noChats = { newest: new Map(), unsent: new Map(), unread: new Map(), mentionUnread: new Map() };
const noGroups = { ...noChats, all: new Map(), calls: new Map() };
const nothing: ConversationListInput = {
  selfId: 'me',
  friends: [],
  dms: noChats,
  dmCalls: new Map(),
  callEvents: new Map(),
  groups: noGroups,
  summaries: null,
  blockedIds: new Set(),
};

const opened = (body: string, fromUserId = 'ann') => ({ body, fromUserId, secretRow: { state: 'ok' } });

test('a running call is listed, also with a friend who never wrote', () => {
  const rows = buildConversationList({
    ...nothing,
    friends: [friend('ann'), friend('ben')],
    dms: { ...noChats, newest: new Map([['ben', said(60, 'sorry')]]) },
    callEvents: new Map([
      ['ann', [missed(40), missed(50)]],
      ['ben', [missed(30)]],
    ]),
    summaries: [{ kind: 'dm', id: 'ann', unread: 0, mentionUnread: 0, lastActivityTs: 50 }],
  });
  expect(rows.map(({ id, preview, lastTs }) => [id, preview, lastTs])).toEqual([
    ['ben', 'sorry', 60],
    ['ann', 'Missed call', 50],
  ]);
});

test('running calls come first, then the latest activity, then unread conversations, then names', () => {
  const rows = buildConversationList({
    ...nothing,
    friends: ['ann', 'ben', 'cat', 'dan', 'eve'].map((id) => friend(id)),
    dms: { ...noChats, newest: new Map([['ann', said(50, 'hi')]]), unread: new Map([['cat', 2]]) },
    dmCalls: new Map([['dan', { roomId: 'r', participantIds: ['dan', 'x'] }]]),
    groups: {
      ...noGroups,
      all: new Map([group('g1', 'zoo'), group('g2', 'Allotment'), group('g3', 'Boat')].map((g) => [g.id, g])),
      calls: new Map([['g3', ['ann']]]),
    },
    summaries: [
      listed('dm', 'ben', 70, 'later'),
      listed('dm', 'ann', 40, 'older'),
      listed('dm', 'gone', 99, 'no friend any more'),
      listed('group', 'left', 99, 'left'),
    ],
    secret: { threads: [{ id: 'ann', lastActivityTs: 50, unread: 1 }], byPeer: new Map() },
  });
  expect(rows.map((row) => [conversationRowKey(row), row.preview, row.unread])).toEqual([
    ['group:g3', '1 in call', 0],
    ['dm:dan', 'In a call', 0],
    ['dm:ben', 'later', 0],
    ['secret:ann', 'Secret message', 1],
    ['dm:ann', 'hi', 0],
    ['dm:cat', '2 new messages', 2],
    ['group:g2', '0 members', 0],
    ['group:g1', '0 members', 0],
  ]);
  expect(rows[1]?.live).toEqual({ roomId: 'r', participants: 2 });
});

test('what waits for the connection is listed as the last message, but not what was refused or has arrived', () => {
  const sent = (conversation: string, body: string, more = {}): [string, PendingSend[]] => [
    conversation,
    [{ nonce: body, conversation, body, queuedAt: 90, ...more }],
  ];
  const rows = buildConversationList({
    ...nothing,
    friends: ['ann', 'ben', 'cat', 'dan', 'eve'].map((id) => friend(id)),
    // The server's clock is ahead of this phone's.
    callEvents: new Map([['eve', [missed(100)]]]),
    dms: {
      ...noChats,
      newest: new Map([['ben', said(99, 'Sorry', 'ben')]]),
      unsent: new Map([
        sent('ann', '', { extra: { attachments: [{}] } }),
        sent('ben', 'Never mind'),
        sent('cat', 'Refused', { failed: 'blocked' }),
        sent('dan', 'Stored', { sentId: 'm' }),
        sent('eve', 'In a meeting'),
      ]),
    },
    groups: {
      ...noGroups,
      all: new Map([['g', group('g', 'Boat')]]),
      unsent: new Map([sent('g', 'Sunday?', { queuedAt: 95 })]),
    },
  });
  expect(rows.map(({ id, preview }) => [id, preview])).toEqual([
    ['eve', 'You: In a meeting'],
    ['ben', 'You: Never mind'],
    ['g', 'You: Sunday?'],
    ['ann', 'You: 📷 Attachment'],
  ]);
});

test('the preview of a secret conversation is its newest message that could be decrypted and has text', () => {
  const preview = (...messages: readonly { body: string; fromUserId: string; secretRow: object }[]) =>
    buildConversationList({
      ...nothing,
      friends: [friend('ann')],
      secret: {
        threads: [{ id: 'ann', lastActivityTs: 1, unread: 0 }],
        byPeer: new Map([['ann', { messages: messages as ReturnType<typeof opened>[] }]]),
      },
    })[0]?.preview;
  const control = { ...opened('consent'), secretRow: { state: 'ok', kind: 'control' } };
  const sealed = { ...opened('?'), secretRow: { state: 'no-key' } };
  expect(preview(opened('first'), opened(' see you ', 'me'), opened(' '), control, sealed)).toBe(
    'You: see you',
  );
  expect(preview(sealed, control)).toBe('Secret message');
});

test('no preview is shown for a text that may have been deleted', () => {
  const rows = buildConversationList({
    ...nothing,
    friends: [friend('ann')],
    dms: { ...noChats, newest: new Map([['ann', null]]) },
    groups: { ...noGroups, all: new Map([['g', group('g', 'Boat')]]), newest: new Map([['g', null]]) },
    summaries: [listed('dm', 'ann', 90, 'oh no'), listed('group', 'g', 80, 'oh no')],
  });
  expect(rows.map(({ preview, lastTs }) => [preview, lastTs])).toEqual([
    ['', 90],
    ['0 members', 80],
  ]);
});

test("the preview hides a blocked person’s message in a group, whether loaded or from the server's list", () => {
  const groups = { ...noGroups, all: new Map([['g', group('g', 'Boat')]]) };
  const input = { ...nothing, groups, blockedIds: new Set(['ben']) };
  const previews = [
    { ...input, groups: { ...groups, newest: new Map([['g', said(1, 'rude', 'ben')]]) } },
    { ...input, summaries: [listed('group', 'g', 1, 'rude')] },
  ].map((each) => buildConversationList(each)[0]?.preview);
  expect(previews).toEqual(['Blocked message', 'Blocked message']);
});

test('a friend who has left a group is still named in its preview', () => {
  const groups = { ...noGroups, all: new Map([['g', group('g', 'Boat')]]) };
  const input = { ...nothing, groups, summaries: [listed('group', 'g', 1, 'bye')] };
  const preview = (friends: Friend[]) =>
    buildConversationList({ ...input, friends }).find(({ kind }) => kind === 'group')?.preview;
  expect([preview([]), preview([friend('ben', 'Ben')])]).toEqual(['Someone: bye', 'Ben: bye']);
});

test('a new message rebuilds one row only, and without a change the list stays the same object', () => {
  const build = conversationListBuilder();
  const input = {
    ...nothing,
    friends: [friend('ann'), friend('ben')],
    summaries: [listed('dm', 'ann', 20), listed('dm', 'ben', 10)],
  };
  const first = build(input);
  expect(build({ ...input, dms: { ...noChats, newest: new Map() } })).toBe(first);
  const [ben, ann] = build({
    ...input,
    dms: { ...noChats, newest: new Map([['ben', said(30, 'new', 'ben')]]) },
  });
  expect([ben?.preview, ann === first[0], ben === first[1]]).toEqual(['new', true, false]);
});
