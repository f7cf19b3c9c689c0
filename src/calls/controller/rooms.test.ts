// Calls of voice channels, groups and events.
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type CallDevice, person, startCallDevice } from '../doubles/callDevice';

let device: CallDevice;
const later = (ms = 0) => device.clock.advance(ms);
beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  device = startCallDevice();
});
afterEach(async () => {
  device.stop();
  await later();
  expect(device.held).toEqual([]);
});

const types = () => device.sent().map(({ type }) => type);

test('a voice channel and a group are joined and left by name, and never end by themselves', async () => {
  device.call.joinVoiceChannel({ id: 'k' }, { id: 'c', kind: 'text', roomId: 'r' });
  device.call.joinVoiceChannel({ id: 'k' }, { id: 'c', kind: 'voice' });
  device.call.joinGroupCall({ id: 'g' });
  expect([device.call.phase, device.told()]).toEqual([
    'idle',
    ["This voice channel isn't ready yet.", "This group call isn't ready yet."],
  ]);
  device.call.joinVoiceChannel({ id: 'k' }, { id: 'c', kind: 'voice', roomId: 'r' });
  device.call.joinGroupCall({ id: 'g', roomId: 'r2' });
  expect(device.call).toMatchObject({ voiceChannel: { channelId: 'c' }, groupCall: null, metAt: null });
  device.rooms.last().accept();
  expect(device.call.metAt).toBe(device.clock.now());
  device.meet('p1', 'ann');
  device.mesh.callbacks.onPeerLeft('p1', 'ann');
  await later(600_000);
  device.call.leave();
  expect(types()).toEqual(['voice-join', 'voice-leave']);
  device.call.joinGroupCall({ id: 'g', roomId: 'r2' });
  device.call.leave();
  expect(types()).toEqual(['group-call-join', 'group-call-leave']);
});

describe('the call of an event', () => {
  const HOUR = 3_600_000;
  const list = (live: boolean) => {
    const startsAt = device.clock.now() - HOUR;
    const event = { id: 'e', title: 'Standup', startsAt, endsAt: startsAt + 2 * HOUR, live };
    device.deliver('community-events', { communityId: 'k', events: [event] });
  };
  const move = async () => {
    list(true);
    list(false);
    await later(10_000);
    list(true);
  };
  const opens = (roomId: string, eventId = 'e') =>
    device.deliver('community-event-room', { communityId: 'k', eventId, roomId });
  const press = async () => {
    void device.hub.apis.events.joinCommunityEvent('k', 'e');
    await later();
  };

  test('is entered when the person has pressed Join, and left by closing its room', async () => {
    await press();
    opens('r');
    list(true);
    expect(device.call).toMatchObject({ phase: 'active', eventCall: { eventId: 'e', phase: 'live' } });
    device.sent();
    device.call.leave();
    expect([types(), device.held]).toEqual([[], []]);
  });

  test('opens no microphone when nobody waits for it', async () => {
    list(true);
    await press();
    await later(60_000);
    opens('r');
    expect([device.call.phase, device.told()]).toEqual([
      'idle',
      ['The meeting’s call is open — press Join to go in.'],
    ]);
    await press();
    device.appState.become('background');
    opens('r');
    expect(device.told()).toEqual([]);
    device.appState.become('active');
    expect([device.call.phase, device.told()]).toEqual([
      'idle',
      ['The meeting’s call opened while Rozerivu was in the background — press Join to go in.'],
    ]);
    await press();
    device.appState.become('background');
    opens('r');
    await later(2 * HOUR);
    device.appState.become('active');
    expect(device.told()).toEqual([]);
  });

  test('that comes back to the room where the person stayed has not moved', async () => {
    await press();
    opens('r');
    await move();
    expect(device.call.eventCall?.phase).toBe('moved');
    await press();
    opens('r');
    list(true);
    expect([device.call.eventCall?.phase, device.devices.meshes.length]).toEqual(['live', 1]);
    device.call.leave();
  });

  test('that is back at once, as after a restart of the server, goes on wherever the others are', async () => {
    await press();
    opens('r');
    const restart = () => {
      for (const live of [true, false, true]) list(live);
      expect([types().at(-1), device.dialogs.get()]).toEqual(['community-event-join', null]);
    };
    for (const roomId of ['r', 'r2']) {
      restart();
      opens(roomId);
    }
    expect(device.devices.meshes.map(({ isClosed }) => isClosed)).toEqual([true, false]);
    expect(device.call.eventCall?.phase).toBe('live');
    restart();
    device.call.leave();
    opens('r2');
    expect(device.call.phase).toBe('idle');
  });

  test('that others have begun anew while this phone was disconnected is found there, however often the line breaks', async () => {
    await press();
    opens('r');
    list(true);
    const comeBack = (...live: boolean[]) => {
      device.sent();
      device.deliver('auth-ok', { self: { id: 'me', displayName: 'Me' } });
      live.forEach(list);
      return types().filter((type) => type === 'community-event-join').length;
    };
    // The line breaks before the answers.
    expect([comeBack(true), comeBack(true), comeBack(false, true), comeBack(false, true)]).toEqual([
      1, 1, 1, 1,
    ]);
    opens('r2');
    list(true);
    expect(device.devices.meshes.map(({ isClosed }) => isClosed)).toEqual([true, false]);
    // Those who stay behind when the call has moved aren't taken along by a break of their line.
    await move();
    expect([comeBack(true), device.dialogs.get()?.title]).toEqual([0, 'The meeting moved']);
    device.call.leave();
    expect(comeBack(true)).toBe(0);
  });

  test('takes the person along to its new room, as they were heard, but out of no other call', async () => {
    await press();
    opens('r');
    await move();
    expect(device.call.eventCall?.phase).toBe('moved');
    await later();
    device.call.toggleMic();
    device.dialogs.press(device.dialogs.get()!.id, 1);
    await later();
    opens('r2');
    await later();
    expect([device.devices.meshes.map(({ isClosed }) => isClosed), device.mesh.mic?.enabled]).toEqual([
      [true, false],
      false,
    ]);
    expect(device.call).toMatchObject({ phase: 'active', eventCall: { eventId: 'e', phase: 'live' } });
    device.call.leave();
    device.call.joinDmCall(person('ann'), 'dm');
    await press();
    opens('r3');
    expect([device.call.withFriend?.userId, device.told()]).toEqual([
      'ann',
      ['You’re already in a call — leave it to join the meeting.'],
    ]);
  });
});
