import { expect, test, vi } from 'vitest';
import { pause } from '../../platform/clock';
import { pick, seededDice } from '../../platform/doubles/dice';
import { person, startCallDevice } from '../doubles/callDevice';

const HOUR = 3_600_000;

test('whatever was pressed before a hang-up, and however late it is answered, nothing opens afterwards', async () => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  for (let seed = 1; seed <= 60; seed++) {
    const roll = seededDice(seed);
    const device = startCallDevice();
    const { clock, line, rooms, deliver } = device;
    const { media } = device.devices;
    const startsAt = clock.now() - HOUR / 2;
    deliver('community-events', {
      communityId: 'k',
      events: [{ id: 'e', startsAt, endsAt: startsAt + HOUR }],
    });
    media.before = () => pause(clock, roll(8000));
    const passTime = async (ms: number) => {
      await clock.advance(ms);
      for (const { type, communityId, eventId } of device.sent()) {
        if (type !== 'community-event-join') continue;
        const roomId = `meeting ${roll(2)}`;
        clock.setTimer(roll(12_000), () => deliver('community-event-room', { communityId, eventId, roomId }));
      }
    };
    const moves = {
      join: () => void device.hub.apis.events.joinCommunityEvent('k', 'e'),
      call: () => device.call.startCall(person('ann')),
      ring: () => deliver('call-invite-in', { from: person('ann'), roomId: `${clock.now()}`, kind: 'video' }),
      accept: () => device.call.acceptIncoming(),
      decline: () => device.call.declineIncoming(),
      speak: () => device.call.joinVoiceChannel({ id: 'k' }, { id: 'c', kind: 'voice', roomId: 'lounge' }),
      camera: () => device.call.toggleCamera(),
      flip: () => device.call.flipCamera(),
      line: () => Object.assign(line, { isLive: !line.isLive }),
      renew: () => deliver('auth-ok', { self: { id: 'me', displayName: 'Me' } }),
      meet: () => rooms.sockets.at(-1)?.readyState === 'connecting' && device.enterRoom(),
      leave: () => device.call.leave(),
    };
    const made: string[] = [];
    while (made.length < 12 || device.call.phase === 'idle') {
      const move = pick(roll, Object.keys(moves) as (keyof typeof moves)[]);
      made.push(move);
      moves[move]();
      await passTime(roll(1500));
    }
    device.call.declineIncoming();
    device.call.leave();
    line.isLive = true;
    for (let second = 0; second < 40; second++) {
      await passTime(1000);
      expect([device.call.phase, media.live], `${seed}: ${made.join(', ')}`).toEqual(['idle', []]);
    }
    device.stop();
  }
});

test('a call that ends by itself takes back no press on "Join"', async () => {
  const device = startCallDevice();
  void device.hub.apis.events.joinCommunityEvent('k', 'e');
  await device.clock.advance(1000);
  device.deliver('call-invite-in', { from: person('ann'), roomId: 'r', kind: 'voice' });
  device.call.acceptIncoming();
  device.deliver('call-cancelled', { roomId: 'r', fromUserId: 'ann' });
  expect(device.call.phase).toBe('idle');
  device.deliver('community-event-room', { communityId: 'k', eventId: 'e', roomId: 'meeting' });
  expect(device.call.eventCall?.eventId).toBe('e');
  device.stop();
});
