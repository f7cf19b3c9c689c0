import { afterEach, expect, test, vi } from 'vitest';
import { createFakeClock } from '../platform/doubles/clock';
import { batch } from '../state/signal';
import type { Frame } from './contracts';
import { createGatewaySyncs, type GatewaySyncOptions, type GatewaySyncs } from './gatewaySyncs';
import { createHub, type Hub } from './hub';
import { createGatewayChannel } from './line/channel';

let hub: Hub<GatewaySyncs>;
afterEach(() => hub.dispose());

function setUp(options: GatewaySyncOptions = {}) {
  const channel = createGatewayChannel();
  channel.selfId = 'me';
  const gateway = createGatewaySyncs(channel, options, createFakeClock());
  hub = createHub(gateway.syncs);
  return { gateway, offer: (frame: Frame) => batch(() => hub.offer(frame)) };
}
const dm = (fromUserId: string, ai = false) => ({
  type: 'dm',
  message: {
    id: `${fromUserId}${ai}`,
    ts: 1,
    fromUserId,
    toUserId: 'me',
    body: 'Hi',
    ...(ai ? { ai: {} } : {}),
  },
});

test('without a client, awaitLive answers false at once', async () => {
  const { gateway } = setUp();
  expect([gateway.isLive(), await gateway.awaitLive(1000)]).toEqual([false, false]);
});

test('a frame that changes several areas is announced once, with all of them changed', () => {
  const { offer } = setUp();
  const friends = [{ userId: 'ann', displayName: 'Ann' }];
  offer(dm('ann'));
  offer(dm('ben'));
  const listener = vi.fn(() =>
    expect([hub.apis.people.friends, hub.apis.dms.newest.size]).toEqual([friends, 1]),
  );
  const leave = hub.subscribe(listener);
  offer({ type: 'friend-list', friends, incoming: [], outgoing: [], blocked: [] });
  expect(listener).toHaveBeenCalledTimes(1);
  leave();
  offer(dm('ann'));
  expect(listener).toHaveBeenCalledTimes(1);
});

test('a quiet AI raises no alert', () => {
  const onDirectMessage = vi.fn();
  const { offer } = setUp({ onDirectMessage });
  offer({ type: 'ai-permissions', permissions: [{ fromUserId: 'ann', state: 'allowed', quiet: true }] });
  offer(dm('ann', true));
  expect(onDirectMessage).not.toHaveBeenCalled();
  offer(dm('ann'));
  offer(dm('ben', true));
  expect(onDirectMessage).toHaveBeenCalledTimes(2);
  expect(hub.apis.dms.unread.get('ann')).toBe(2);
});

test('sends that waited in the outbox come back to their own conversations', () => {
  setUp();
  const entry = (type: string, names: object) => ({
    msg: { type, clientNonce: type, body: 'Hi', ...names },
    queuedAt: 1,
  });
  hub.restoreOutbox([
    entry('dm-send', { toUserId: 'ann' }),
    entry('group-send', { groupId: 'g' }),
    entry('channel-send', { communityId: 'c', channelId: 'ch' }),
  ]);
  const { dms, groups, communities } = hub.apis;
  expect([dms, groups, communities].map(({ unsent }) => unsent.size)).toEqual([1, 1, 1]);
});
