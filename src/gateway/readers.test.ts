import { expect, test } from 'vitest';
import { createFakeClock } from '../platform/doubles/clock';
import { planForwardMedia } from '../vocabulary/chat/forwarding';
import type { ChatMessage } from '../vocabulary/chat/messages';
import { createGatewaySyncs } from './gatewaySyncs';
import { createHub } from './hub';
import { createGatewayChannel } from './line/channel';

const { read: readFrame } = createHub(
  createGatewaySyncs(createGatewayChannel(), {}, createFakeClock()).syncs,
);

const person = { userId: 'ann', username: 'Ann#0001', displayName: 'Ann' };
const message = { id: 'm', ts: 1, fromUserId: 'ann', toUserId: 'me', body: 'Hi' };
const call = { id: 'c', ts: 1, callerId: 'ann', calleeId: 'me', kind: 'voice', durationSec: 0 };

test('a valid frame stays the very same object, and so does one of an unknown type', () => {
  const sound = { type: 'dm', message: { ...message, reactions: [], newField: 1 } };
  const unknown = { type: 'from-the-future', message: 5 };
  expect([readFrame(sound), readFrame(unknown)].map((read, at) => read === [sound, unknown][at])).toEqual([
    true,
    true,
  ]);
});

test.each([
  [
    'an odd entry leaves alone',
    { type: 'group-pins', groupId: 'g', messages: [message, null, { id: 'n' }] },
    { messages: [message] },
  ],
  [
    'an odd detail leaves alone',
    { type: 'dm', message: { ...message, mentions: 'all', editedAt: null } },
    { message },
  ],
  [
    'a missing detail gets a neutral one',
    { type: 'friend-list', friends: [person] },
    {
      friends: [{ ...person, status: 'offline', lastSeen: null, customStatus: null, mobile: false }],
      incoming: [],
      outgoing: [],
      blocked: [],
    },
  ],
  [
    'a name in several lines gets one',
    { type: 'friend-request-in', from: { ...person, displayName: 'Ann\nBen: hi' } },
    { from: { ...person, displayName: 'Ann Ben: hi' } },
  ],
  [
    'a sealed edit has no text',
    { type: 'dm-edited', messageId: 'm', editedAt: 1, envelope: {} },
    { envelope: {} },
  ],
  [
    'a forwarded message keeps its author, whatever kind of conversation it comes from',
    { type: 'dm', message: { ...message, forwardedFrom: { authorName: 'Bob', sourceKind: 'forum' } } },
    {},
  ],
  [
    'a person whose presence isn’t told isn’t shown as offline',
    { type: 'profile-data', profile: person },
    { profile: { ...person, lastSeen: null, customStatus: null } },
  ],
  [
    'a call that ended in an unknown way counts as declined',
    { type: 'dm-history', withUserId: 'ann', messages: [], callEvents: [{ ...call, outcome: 'busy' }] },
    { callEvents: [{ ...call, outcome: 'declined' }] },
  ],
])('%s', (_, frame, read) => {
  expect(readFrame(frame)).toEqual({ ...frame, ...read });
});

test('a time or day that no calendar can show never reaches a screen', () => {
  const event = { id: 'e', communityId: 'c', title: 'Party', description: '', startsAt: 1, endsAt: 2 };
  const read = (type: string, fields: object) => readFrame({ type, ...fields });
  const events = [event, { ...event, endsAt: 9e15 }, { ...event, startDay: '2026-02-31', timezone: 'Mars' }];
  expect(read('community-events', { communityId: 'c', events })).toMatchObject({ events: [event, event] });
  expect(read('dm', { message: { ...message, ts: 9e15 } })).toBeNull();
  expect(read('dm', { message: { ...message, editedAt: -9e15 } })).toMatchObject({ message });
  expect(read('presence', { userId: 'ann', status: 'offline', lastSeen: 9e15 })).toMatchObject({
    lastSeen: null,
  });
});

test('a picture with a retention that this version doesn’t know is left out when its message is forwarded', async () => {
  const attachments = [{ mediaId: 'p', kind: 'image', retention: '7d' }];
  const frame = readFrame({ type: 'dm', message: { ...message, attachments } });
  const load = async () => ({ outcome: 'ready', item: 'picture' }) as const;
  const held = (frame!.message as ChatMessage).attachments ?? [];
  const plan = await planForwardMedia({ attachments: held, tiered: true, waiting: 'wait', load });
  expect(plan).toMatchObject({ kind: 'go', carried: [], dropped: 1 });
});

test.each([
  { type: 'group-list' },
  { type: 'dm', message: { ...message, ts: '1' } },
  { type: 'dm-edited', messageId: 'm', editedAt: 1 },
  { type: 'auth-ok', self: {} },
])('a frame without a field that it needs is refused: %o', (frame) => {
  expect(readFrame(frame)).toBeNull();
});
