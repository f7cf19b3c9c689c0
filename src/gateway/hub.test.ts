import { afterEach, expect, test, vi } from 'vitest';
import { createFakeClock } from '../platform/doubles/clock';
import { batch } from '../state/fieldStore';
import type { Frame } from './contracts';
import { createGatewaySyncs, type GatewaySyncOptions, type GatewaySyncs } from './hub';
import { createGatewayChannel } from './line/channel';

let syncs: GatewaySyncs;
afterEach(() => syncs.dispose());

function setUp(options: GatewaySyncOptions = {}) {
  const channel = createGatewayChannel();
  channel.selfIdRef.current = 'me';
  syncs = createGatewaySyncs(channel, options, createFakeClock());
  return (frame: Frame) =>
    batch(() => {
      for (const { handle } of syncs.handlersOf(frame.type)) handle(frame);
    });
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

test('nineteen synchronisers see each frame, the friends first and the secret messages last', async () => {
  setUp();
  const names = syncs.handlers.map((h) => h.name);
  expect([names.length, names[0], names.at(-1)]).toEqual([19, 'friends', 'secretDms']);
  expect(syncs.resets.map((r) => r.name)).toEqual(names);
  expect([syncs.secret.controller, syncs.secretDms.controller]).toEqual([null, null]);
  expect(await syncs.awaitLive(1000)).toBe(false);
});

test('a frame that changes several areas is announced once, with all of them changed', () => {
  const offer = setUp();
  const friends = [{ userId: 'ann', displayName: 'Ann' }];
  offer(dm('ann'));
  offer(dm('ben'));
  const listener = vi.fn(() => expect([syncs.friends.friends, syncs.dms.dms.size]).toEqual([friends, 1]));
  const leave = syncs.subscribe(listener);
  offer({ type: 'friend-list', friends, incoming: [], outgoing: [], blocked: [] });
  expect(listener).toHaveBeenCalledTimes(1);
  leave();
  offer(dm('ann'));
  expect(listener).toHaveBeenCalledTimes(1);
});

test('a quiet AI raises no alert, and whoever is named last is told', () => {
  const options: { onDirectMessage?: GatewaySyncOptions['onDirectMessage'] } = {};
  const offer = setUp(options);
  const onDirectMessage = vi.fn();
  options.onDirectMessage = onDirectMessage;
  offer({ type: 'ai-permissions', permissions: [{ fromUserId: 'ann', state: 'allowed', quiet: true }] });
  offer(dm('ann', true));
  expect(onDirectMessage).not.toHaveBeenCalled();
  offer(dm('ann'));
  offer(dm('ben', true));
  expect(onDirectMessage).toHaveBeenCalledTimes(2);
  expect(syncs.dms.dms.get('ann')).toHaveLength(2);
});

test('sends that waited in the outbox come back to their own conversations', () => {
  setUp();
  const entry = (type: string, names: object) => ({
    msg: { type, clientNonce: type, body: 'Hi', ...names },
    queuedAt: 1,
  });
  syncs.restoreOutbox([
    entry('dm-send', { toUserId: 'ann' }),
    entry('group-send', { groupId: 'g' }),
    entry('channel-send', { communityId: 'c', channelId: 'ch' }),
  ]);
  const { dms, groups, communities } = syncs;
  expect(
    [dms.pendingDms, groups.pendingGroupSends, communities.pendingChannelSends].map((rows) => rows.size),
  ).toEqual([1, 1, 1]);
});
