import { expect, test } from 'vitest';
import { createFakeClock } from '../platform/doubles/clock';
import { createGatewaySyncs } from './gatewaySyncs';
import { createHub } from './hub';
import { createGatewayChannel } from './line/channel';

const { read: readFrame } = createHub(
  createGatewaySyncs(createGatewayChannel(), {}, createFakeClock()).syncs,
);

const person = { userId: 'ann', username: 'Ann#0001', displayName: 'Ann' };
const message = { id: 'm', ts: 1, fromUserId: 'ann', toUserId: 'me', body: 'Hi' };

test('what is sound stays the very same object, and so does what only a newer app knows', () => {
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
    'a sealed edit has no text',
    { type: 'dm-edited', messageId: 'm', editedAt: 1, envelope: {} },
    { envelope: {} },
  ],
])('%s', (_, frame, read) => {
  expect(readFrame(frame)).toEqual({ ...frame, ...read });
});

test.each([
  { type: 'group-list' },
  { type: 'dm', message: { ...message, ts: '1' } },
  { type: 'dm-edited', messageId: 'm', editedAt: 1 },
  { type: 'auth-ok', self: {} },
])('without what it needs, nothing is made of %o', (frame) => {
  expect(readFrame(frame)).toBeNull();
});
