// What a phone sends into a call, and how it treats what the others send.
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createFakeStream, createFakeTrack } from '../../platform/doubles/mediaStreams';
import { callCamera } from '../../state/stores/callCamera';
import { type CallDevice, person, startCallDevice } from '../doubles/callDevice';

let device: CallDevice;
const warn = vi.fn();
const later = (ms = 0) => device.clock.advance(ms);
beforeEach(() => {
  warn.mockClear();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(warn);
  device = startCallDevice();
});
afterEach(async () => {
  device.stop();
  await later();
  expect(device.held).toEqual([]);
});

/** Keeps the devices from opening until the returned function is called. */
function hold(): () => void {
  let release = () => {};
  const held = new Promise<void>((done) => {
    release = done;
  });
  device.devices.media.before = () => held;
  return release;
}

const join = () => device.call.joinDmCall(person('ann'), 'r');
const announced = () => device.mesh.states.at(-1);

describe('the room', () => {
  test('is joined at once and again after each break, while the microphone is still asked for', async () => {
    const allow = hold();
    join();
    device.rooms.last().accept();
    expect(device.rooms.last().frames[0]).toEqual({
      type: 'join',
      room: 'r',
      name: 'Me',
      protocol: 5,
      sessionId: 'session',
      clientId: expect.any(String),
    });
    expect([device.call.connStatus, device.mesh.mic]).toEqual(['connected', null]);
    allow();
    await later();
    expect(device.mesh.mic?.enabled).toBe(true);
    device.call.toggleMic();
    device.rooms.last().drop();
    expect(device.call.connStatus).toBe('disconnected');
    await later(1500);
    device.rooms.last().accept();
    const [first, again] = device.rooms.sockets.map(({ frames }) => frames[0]);
    expect(again).toEqual(first);
    expect([device.call.micOn, device.mesh.mic?.enabled]).toEqual([false, false]);
    device.call.leave();
    join();
    expect(device.call.micOn).toBe(true);
  });

  test('drops a microphone that opens only after the call, and reports a missing one only during a call', async () => {
    const allow = hold();
    join();
    device.call.leave();
    allow();
    await later();
    device.devices.media.before = async () => {
      throw new Error('in use');
    };
    join();
    device.call.leave();
    await later();
    expect([device.told(), device.devices.media.live]).toEqual([[], []]);
    join();
    await later();
    expect(device.told()).toEqual(['Microphone unavailable — joined listen-only.']);
    expect([device.call.micOn, announced()?.micOn]).toEqual([false, false]);
    device.devices.media.before = async () => {};
    device.call.toggleMic();
    await later();
    expect([device.call.micOn, device.mesh.mic?.enabled, announced()?.micOn]).toEqual([true, true, true]);
  });

  test('that is blocked in the browser is said to be, with the way out', async () => {
    vi.spyOn(device.devices.hosts.permissions, 'request').mockResolvedValue('never_ask_again');
    device.devices.media.before = async () => {
      throw new Error('not allowed');
    };
    join();
    await later();
    expect(device.told()).toEqual([expect.stringMatching(/^Nobody hears you.*settings, then unmute\.$/)]);
  });

  test('gets another microphone when the headset is unplugged', async () => {
    join();
    await later();
    const [headset] = device.devices.media.opened;
    headset!.lose();
    await later();
    expect(device.mesh.mic).toBe(device.devices.media.opened[1]);
    expect([device.mesh.mic?.readyState, announced()?.micOn]).toEqual(['live', true]);
  });
});

describe('the camera', () => {
  const cameras = () => device.devices.media.live.filter(({ kind }) => kind === 'video');

  test.each([
    ['on', 1, true],
    ['on and off', 2, false],
    ['on, off and on', 3, true],
  ])('pressed %s before it is there ends as pressed', async (_, presses, isOn) => {
    join();
    const open = hold();
    for (let i = 0; i < presses; i++) device.call.toggleCamera();
    expect([device.call.cameraOn, callCamera.get().cameraOn]).toEqual([false, true]);
    // The button says what the next press will do.
    expect(device.call.isCameraWanted).toBe(isOn);
    open();
    await later();
    expect([device.call.cameraOn, callCamera.get().cameraOn, cameras().length]).toEqual([
      isOn,
      isOn,
      Number(isOn),
    ]);
    expect([device.mesh.video?.id ?? null, announced()?.cameraOn]).toEqual([device.call.cameraTrackId, isOn]);
    device.call.leave();
    expect([cameras(), callCamera.get()]).toEqual([[], { inCall: false, cameraOn: false }]);
  });

  test('is off for the others while it gives no picture, as on Android behind another app', async () => {
    join();
    device.call.toggleCamera();
    await later();
    const [camera] = device.devices.media.opened.filter(({ kind }) => kind === 'video');
    camera!.pause(true);
    expect([announced()?.cameraOn, device.call.isCameraWanted]).toEqual([false, true]);
    camera!.pause(false);
    expect(announced()?.cameraOn).toBe(true);
  });

  test('of an accepted video call waits for the microphone, and stays off when the call is over by then', async () => {
    const { media } = device.devices;
    const accept = async (roomId: string) => {
      device.deliver('call-invite-in', { from: person('ann'), roomId, kind: 'video' });
      device.call.acceptIncoming();
      await later();
    };
    const open = hold();
    await accept('r');
    device.call.leave();
    open();
    await later();
    expect(media.cameras).toEqual([]);
    await accept('r2');
    expect([media.live.map(({ kind }) => kind), device.call.cameraOn]).toEqual([['audio', 'video'], true]);
  });

  test.each([
    ['askable', 'Your camera is off — tap the camera button to turn it on.'],
    ['missing', 'No camera found.'],
  ] as const)(
    '%s after a video call was accepted has its own notice, and can be turned on later',
    async (fault, notice) => {
      const { camera, media } = device.devices;
      camera.fault = fault;
      media.before = async (kind) => {
        if (kind === 'video') throw new Error(fault);
      };
      device.deliver('call-invite-in', { from: person('ann'), roomId: 'r', kind: 'video' });
      device.call.acceptIncoming();
      await later();
      expect([device.call.cameraOn, device.told()]).toEqual([false, [notice]]);
      media.before = async () => {};
      device.call.toggleCamera();
      await later();
      expect(device.call.cameraOn).toBe(true);
    },
  );

  test('turns to the other side, or back when there is none', async () => {
    join();
    device.call.toggleCamera();
    await later();
    device.call.flipCamera();
    await later();
    expect(device.devices.media.cameras.at(-1)?.facingMode).toEqual({ exact: 'environment' });
    expect([device.call.cameraFacing, cameras()]).toEqual(['environment', [device.mesh.video]]);
    let isFirst = true;
    device.devices.media.before = async () => {
      if (isFirst) {
        isFirst = false;
        throw new Error('no such camera');
      }
    };
    device.call.flipCamera();
    await later();
    expect([device.call.cameraFacing, device.told()]).toEqual(['environment', ["Couldn't switch camera."]]);
    expect([device.call.cameraOn, cameras()]).toEqual([true, [device.mesh.video]]);

    isFirst = true;
    device.call.flipCamera();
    device.call.leave();
    await later();
    expect(device.call.cameraFacing).toBe('user');
  });

  test('of a call is the front one, also while the last call’s is still being turned to the back', async () => {
    join();
    device.call.toggleCamera();
    await later();
    const open = hold();
    device.call.flipCamera();
    await later();
    device.call.leave();
    join();
    device.call.toggleCamera();
    open();
    await later();
    const { media } = device.devices;
    expect(media.cameras.map(({ facingMode }) => facingMode)).toEqual([
      'user',
      { exact: 'environment' },
      'user',
    ]);
    expect([device.call.cameraFacing, cameras()]).toEqual(['user', [media.opened.at(-1)]]);
  });

  test('that fails or is taken away is off, and can be put on again', async () => {
    join();
    await later();
    device.devices.media.before = async () => {
      throw new Error('in use');
    };
    device.call.toggleCamera();
    await later();
    expect([device.call.cameraOn, device.told()]).toEqual([false, ["Couldn't start the camera."]]);
    device.devices.media.before = async () => {};
    device.call.toggleCamera();
    await later();
    device.devices.media.opened.at(-1)!.lose();
    await later();
    expect([device.call.cameraOn, device.mesh.video, announced()?.cameraOn]).toEqual([false, null, false]);
  });
});

describe('the others', () => {
  test('are heard and seen, and what a broken connection showed goes', () => {
    join();
    const { callbacks } = device.mesh;
    device.meet('p1', 'ann');
    callbacks.onPeerState('p1', { videoOn: true, micOn: false, cameraOn: true, sharing: null });
    const stream = createFakeStream(createFakeTrack('audio'), createFakeTrack('video'));
    callbacks.onRemoteStream('p1', stream);
    const { participants } = device.call;
    callbacks.onRemoteStream('p1', stream);
    expect(device.call.participants).toBe(participants);
    const ann = () => device.call.participants.get('p1');
    expect(ann()).toMatchObject({ userId: 'ann', hasVideo: true, micOff: true, videoOff: false });
    expect([device.devices.media.heard, announced()]).toEqual([1, expect.anything()]);
    callbacks.onPeerConnectionState('p1', 'failed');
    callbacks.onPeerConnectionState('nobody', 'connected');
    expect(ann()).toMatchObject({ stream: null, hasVideo: false, connState: 'failed' });
    callbacks.onReleaseStream(stream);
    expect([device.devices.media.heard, device.call.participants.size]).toEqual([0, 1]);
  });

  test('are there once when they are back before the room has missed them, and as long as one connection lasts', () => {
    join();
    const { callbacks } = device.mesh;
    const shown = () => [...device.call.participants.keys()];
    const come = (id: string, userId?: string) =>
      callbacks.onPeerJoined(id, { name: 'Ann', isNew: true, clientId: 'phone', userId });
    const connect = (id: string) => {
      callbacks.onPeerConnectionState(id, 'connected');
      return shown();
    };
    come('p1', 'ann');
    expect(connect('p1')).toEqual(['p1']);
    come('p2', 'ann');
    expect([shown(), connect('p2')]).toEqual([['p1'], ['p2']]);
    // Somebody else who claims to be the same device.
    come('p3', 'ben');
    expect(connect('p3')).toEqual(['p2', 'p3']);
    callbacks.onPeerLeft('p2', 'Ann');
    expect(shown()).toEqual(['p1', 'p3']);
    // Where the room doesn't say who somebody is, anyone could hide behind another person's device.
    for (const id of ['p4', 'p5']) come(id);
    expect([connect('p4'), connect('p5')]).toEqual(Array(2).fill(['p1', 'p3', 'p4', 'p5']));
  });

  test('are shown as soon as they can listen, even if the room has told that they left', () => {
    device.call.joinGroupCall({ id: 'g', roomId: 'r' });
    const { callbacks } = device.mesh;
    const shown = () => [...device.call.participants.values()];
    device.meet('p1', 'ann');
    callbacks.onPeerState('p1', { videoOn: false, micOn: true, cameraOn: false, sharing: null });
    callbacks.onPeerReconnecting('p1', 'restart', 'ann');
    callbacks.onPeerLeft('p1', 'ann');
    callbacks.onPeerConnectionState('p1', 'connecting');
    expect(shown()).toEqual([]);
    callbacks.onPeerConnectionState('p1', 'connected');
    expect(shown()).toMatchObject([{ name: 'ann', videoOff: true, connState: 'connected' }]);
  });
});
