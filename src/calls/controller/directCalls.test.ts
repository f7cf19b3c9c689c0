// Calls between two people, by every way in which they go.
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createStore } from '../../state/store';
import { DEFAULT_PREFS } from '../../vocabulary/prefs';
import { type CallDevice, person, startCallDevice } from '../doubles/callDevice';

const MINUTE = 60_000;
const ann = person('ann');
/** For a person whose calls don't end by themselves. */
const staying = { prefs: createStore({ ...DEFAULT_PREFS, autoLeaveWhenAlone: false }) };

let device: CallDevice;
beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  device = startCallDevice();
});
afterEach(async () => {
  device.stop();
  await later();
  expect(device.held).toEqual([]);
});

const later = (ms = 0) => device.clock.advance(ms);

/** The frames about the call in a few words each. */
const spoken = () =>
  device
    .sent()
    .map(({ type, direction, outcome, durationSec }) =>
      type === 'call-log' ? `${direction} ${outcome} ${durationSec}` : type,
    );

/** Returns the id of the call's room. */
async function callAnn(): Promise<string> {
  device.call.startCall(ann);
  await later();
  const frames = device.sent();
  expect(frames).toMatchObject([
    { type: 'call-invite', toUserId: 'ann', kind: 'voice' },
    { type: 'dm-call-join', withUserId: 'ann' },
  ]);
  return frames[0]!.roomId as string;
}

const ring = (from = 'ann', roomId = 'r', more: object = {}) =>
  device.deliver('call-invite-in', { from: person(from), roomId, ...more });

const renewLine = () => device.deliver('auth-ok', { self: { id: 'me', displayName: 'Me' }, features: {} });

describe('a call that this phone places', () => {
  const says = (type: string, roomId: string, more: object = {}) =>
    device.deliver(type, { byUserId: 'ann', toUserId: 'ann', roomId, ...more });
  const gaveUp = ['call-cancel', 'dm-call-leave', 'outgoing missed 0'];

  test.each<[string, (roomId: string) => unknown, string[], string[]]>([
    ['nobody answers', () => later(63_000), gaveUp, ['No answer.']],
    [
      'the other phone gives up by itself',
      (room) => later(MINUTE).then(() => says('call-declined', room)),
      gaveUp,
      ['No answer.'],
    ],
    ['the server gives up', (room) => says('call-no-answer', room), gaveUp, ['No answer.']],
    [
      'she declines',
      (room) => says('call-declined', room),
      ['outgoing declined 0', 'dm-call-leave'],
      ['Your call was declined.'],
    ],
    [
      'she can’t be reached',
      (room) => says('call-invite-reach', room, { reach: 'none' }),
      gaveUp,
      ["Ann can't be reached right now. Send them a message instead."],
    ],
    ['one thinks better of it', () => device.call.leave(), gaveUp, []],
    ['the room is full', () => device.mesh.callbacks.onRejected('full'), gaveUp, ['This call is full.']],
    [
      'the account signs out',
      () => device.session.set({ ...device.session.get(), phase: 'signed-out' }),
      gaveUp,
      [],
    ],
  ])('ends when %s', async (_, cause, frames, notices) => {
    const room = await callAnn();
    expect(device.call.phase).toBe('ringing-out');
    expect(device.devices.held).toEqual(['audio', 'mesh', 'call', 'call', 'ringback']);
    await cause(room);
    expect([device.call.phase, spoken(), device.told(), device.held]).toEqual(['idle', frames, notices, []]);
    // Late frames about the ended call change nothing.
    says('call-declined', room);
    says('call-invite-reach', room, { reach: 'none' });
    expect([spoken(), device.told()]).toEqual([[], []]);
  });

  test('is not placed without a connection, and the other person never hears of it', async () => {
    device.line.isLive = false;
    device.call.startCall(ann);
    device.call.startCall(person('ben'));
    await later(10_000);
    expect(device.told()).toEqual(["You appear to be offline — the call wasn't placed."]);
    expect([spoken(), device.call.phase]).toEqual([['dm-call-leave'], 'idle']);
  });

  test('waits for the next connection when this one is dead without the phone knowing', async () => {
    device.line.hasDiedUnnoticed = true;
    device.call.startCall(ann);
    await later(9000);
    expect([device.call.phase, spoken()]).toEqual(['ringing-out', []]);
    Object.assign(device.line, { isLive: true, hasDiedUnnoticed: false });
    await later(1000);
    expect(spoken()).toEqual(['call-invite', 'dm-call-join']);
    device.call.leave();
  });

  test('is connected as soon as she is there, and counts from then', async () => {
    const room = await callAnn();
    await later(5000);
    device.meet('p1', 'ann');
    expect(device.call).toMatchObject({ phase: 'active', talkingSince: device.clock.now() });
    await later(125_000);
    says('call-no-answer', room);
    device.call.leave();
    expect([spoken(), device.told()]).toEqual([['dm-call-leave', 'outgoing answered 125'], []]);
  });

  test('counts no time while the two phones can’t be connected', async () => {
    await callAnn();
    device.mesh.callbacks.onPeerJoined('p1', { name: 'Ann', isNew: true, userId: 'ann' });
    await later(MINUTE);
    expect(device.call).toMatchObject({ phase: 'active', talkingSince: null });
    device.call.leave();
    expect(spoken()).toEqual(['dm-call-leave', 'outgoing answered 0']);
  });

  test('is not answered by one’s own tablet', async () => {
    await callAnn();
    device.meet('p1', 'me');
    expect(device.call).toMatchObject({ phase: 'ringing-out', metAt: null });
    await later(63_000);
    expect(spoken()).toEqual(gaveUp);
  });

  test('joins the call in which she already waits, as she would refuse another one', async () => {
    device.deliver('dm-call-state', { withUserId: 'ann', roomId: 'r', participantIds: ['ann'] });
    device.call.startCall(ann);
    await later();
    expect([device.call.phase, spoken()]).toEqual(['active', ['dm-call-join']]);
    device.call.leave();
    device.sent();
    // Only one's own tablet is there.
    device.deliver('dm-call-state', { withUserId: 'ann', roomId: 'r', participantIds: ['me'] });
    await callAnn();
  });

  test('offers to ask for a call back where the server passes that on', async () => {
    device.features.callbackRequests = true;
    says('call-invite-reach', await callAnn(), { reach: 'none' });
    expect(device.call.phase).toBe('idle');
    const { id, title, buttons } = device.dialogs.get()!;
    expect([title, buttons.map(({ text }) => text)]).toEqual([
      "Ann can't be reached right now",
      ['Not now', 'Ask to call back'],
    ]);
    device.dialogs.press(id, 1);
    expect(spoken().at(-1)).toBe('callback-request');
  });
});

describe('a ring', () => {
  beforeEach(() => {
    device.deliver('friend-list', { friends: [ann, person('ben')], incoming: [], outgoing: [] });
  });

  const refused = (outcome: string) => ['call-decline', `incoming ${outcome} 0`];

  test.each<[string, () => unknown, string[], string[]]>([
    ['is declined', () => device.call.declineIncoming(), refused('declined'), []],
    ['is not answered', () => later(MINUTE), refused('missed'), ['Missed call from Ann']],
    [
      'was over before the phone woke up',
      async () => {
        // No timer runs while it sleeps.
        device.clock.setNow(device.clock.now() + 2 * MINUTE);
        device.call.acceptIncoming();
      },
      refused('missed'),
      ['Missed call from Ann'],
    ],
    [
      'is given up by the caller',
      () => device.deliver('call-cancelled', { fromUserId: 'ann', roomId: 'r' }),
      ['incoming missed 0'],
      ['Missed call from Ann'],
    ],
    ['is answered on the tablet', () => device.deliver('call-taken', { roomId: 'r' }), [], []],
    [
      'was over when the line came back',
      async () => {
        renewLine();
        await later(5000);
      },
      // The conversation is loaded again, to show what has become of the call.
      ['dm-history-req'],
      [],
    ],
    [
      'was answered on the tablet while the line was gone',
      () => {
        renewLine();
        device.deliver('dm-call-state', { withUserId: 'ann', roomId: 'r', participantIds: ['ann', 'me'] });
      },
      [],
      [],
    ],
  ])('that %s', async (_, cause, frames, notices) => {
    ring();
    expect(device.calls.ringing.get()?.from.userId).toBe('ann');
    expect(device.held).toContain('ring');
    await cause();
    expect([device.calls.ringing.get(), spoken(), device.told()]).toEqual([null, frames, notices]);
    expect([device.call.phase, device.held]).toEqual(['idle', []]);
    expect(device.missed()).toEqual(frames.includes('incoming missed 0') ? ['ann'] : []);
  });

  test.each([
    ['missed', ['ann']],
    ['declined', []],
  ])('that was %s while this phone was disconnected ends once the phone hears of it', (outcome, missed) => {
    const event = { id: 'e', ts: 1, callerId: 'ann', calleeId: 'me', outcome, kind: 'voice', durationSec: 0 };
    ring();
    renewLine();
    device.deliver('call-event', { event });
    expect([device.calls.ringing.get(), device.missed()]).toEqual([null, missed]);
    expect(device.told()).toEqual(missed.map(() => 'Missed call from Ann'));
  });

  test('that was refused stays so when the server repeats it, and a repeated one gets no more time', async () => {
    ring();
    device.call.declineIncoming();
    device.sent();
    renewLine();
    ring();
    expect([device.calls.ringing.get(), spoken()]).toEqual([null, ['call-decline']]);
    ring('ann', 'r2');
    await later(50_000);
    ring('ann', 'r2');
    await later(10_000);
    expect(spoken()).toEqual(refused('missed'));
  });

  test('goes on after a new connection while the caller waits', async () => {
    ring();
    renewLine();
    device.deliver('dm-call-state', { withUserId: 'ann', roomId: 'r', participantIds: ['ann'] });
    await later(6000);
    expect(device.calls.ringing.get()?.roomId).toBe('r');
    renewLine();
    ring();
    await later(6000);
    expect(device.calls.ringing.get()?.roomId).toBe('r');
  });

  test('answered and over before the server heard of it doesn’t ring again, and a new one for the room does', async () => {
    ring();
    device.line.isLive = false;
    device.call.acceptIncoming();
    await later();
    device.meet('p1', 'ann');
    device.call.leave();
    device.sent();
    device.line.isLive = true;
    renewLine();
    ring();
    expect([device.calls.ringing.get(), spoken()]).toEqual([null, []]);
    await later(5000);
    ring();
    expect(device.calls.ringing.get()?.roomId).toBe('r');
    device.call.declineIncoming();
  });

  test.each<[string, () => void, string[], string[]]>([
    [
      'the caller gave up',
      () => device.deliver('call-cancelled', { fromUserId: 'ann', roomId: 'r' }),
      ['dm-call-leave'],
      ['Ann is no longer there.'],
    ],
    [
      'the caller left the room',
      () => {
        device.meet('p1', 'ann');
        device.mesh.callbacks.onPeerLeft('p1', 'Ann');
      },
      ['incoming missed 0', 'dm-call-leave'],
      ['Ann is no longer there.'],
    ],
  ])('accepted just as %s is over at once', async (_, cause, frames, notices) => {
    ring();
    device.call.acceptIncoming();
    await later();
    device.sent();
    cause();
    expect([device.call.phase, spoken(), device.told()]).toEqual(['idle', frames, notices]);
  });

  test('whose caller is gone when it is accepted ends with a notice', async () => {
    ring();
    device.call.acceptIncoming();
    await later();
    device.enterRoom();
    await later(20_000);
    expect([device.call.phase, device.told()]).toEqual(['idle', ['Ann is no longer there.']]);
  });

  test('is accepted, not declined', async () => {
    ring();
    device.call.acceptIncoming();
    await later();
    // Some servers also send this to the device that has answered.
    device.deliver('call-taken', { roomId: 'r' });
    expect([device.call.phase, device.devices.media.live.length, spoken()]).toEqual([
      'active',
      1,
      ['dm-call-join'],
    ]);
    device.meet('p1', 'ann');
    // After a reconnect the server may repeat the invitation.
    ring();
    await later(30_400);
    device.call.leave();
    expect(spoken()).toEqual(['dm-call-leave', 'incoming answered 30']);
  });

  test('shows its first changes on the screen only after the phones had time to connect, and later ones at once', async () => {
    ring();
    const drawn: number[] = [];
    const end = device.calls.call.subscribe(() => drawn.push(device.call.participants.size));
    device.call.acceptIncoming();
    await later();
    device.meet('p1', 'ann');
    expect(drawn).toEqual([]);
    await later(100);
    expect(drawn).toEqual([1]);
    device.call.toggleMic();
    expect(drawn).toEqual([1, 1]);
    device.call.leave();
    expect(drawn).toEqual([1, 1, 0]);
    end();
  });

  test('opens no socket to the rooms before the person accepts, and joins with its first frame', async () => {
    const { sockets, last } = device.rooms;
    ring();
    await later(20_000);
    expect(sockets).toEqual([]);
    device.call.acceptIncoming();
    last().accept();
    expect(last().frames).toMatchObject([{ type: 'join', room: 'r' }]);
    await later();
  });

  test('of a call that the person joins from the list of conversations ends', async () => {
    ring();
    device.call.joinDmCall(ann, 'r');
    expect([device.calls.ringing.get(), spoken()]).toEqual([null, ['dm-call-join']]);
    device.call.leave();
    expect(spoken()).toEqual(['dm-call-leave']);
  });

  test('during a call is declined as missed, and the person told of it', async () => {
    await callAnn();
    ring('ben', 'r2');
    expect([spoken(), device.told()]).toEqual([refused('missed'), ['Missed call from Ben']]);
    device.call.leave();
  });

  test.each<[string, () => unknown, string]>([
    ['answered', () => device.call.acceptIncoming(), 'Missed call from Ben'],
    ['declined', () => device.call.declineIncoming(), 'Missed call from Ben'],
    ['missed as well', () => later(MINUTE), 'Missed call from Ben\nMissed call from Ann'],
  ])('of a second caller is told of once the first one is %s', async (_, end, notice) => {
    ring();
    ring('ben', 'r2');
    expect([spoken(), device.told()]).toEqual([refused('missed'), []]);
    await end();
    expect(device.told()).toEqual([notice]);
    device.call.leave();
  });
});

describe('a running call that this phone joins', () => {
  const ENDED = 'Call ended — you were the only one left.';
  const leaves = (id: string) => device.mesh.callbacks.onPeerLeft(id, id);
  const endsAfter = async (ms: number) => {
    await later(ms - 1);
    expect(device.call.phase).toBe('active');
    await later(1);
    expect([device.call.phase, device.told()]).toEqual(['idle', [ENDED]]);
  };

  beforeEach(async () => {
    device.call.joinDmCall(ann, 'r');
    await later();
    device.enterRoom();
  });

  test('ends when nobody is there any more', () => endsAfter(20_000));

  test('ends at once when the friend leaves that very moment', () => {
    device.meet('p1', 'ann');
    leaves('p1');
    expect([device.call.phase, device.told()]).toEqual(['idle', ['Ann is no longer there.']]);
  });

  test('waits as long as the person’s other device may ring, and not much longer', async () => {
    device.meet('p1', 'me');
    await later(40_000);
    leaves('p1');
    await endsAfter(20_000);
    device.call.joinDmCall(ann, 'r');
    await later();
    device.enterRoom();
    device.meet('p2', 'me');
    await endsAfter(63_000);
  });
});

test.each<[string, () => unknown]>([
  ['has left it without the server noticing', () => later(8000)],
  [
    'left it just before',
    () => {
      device.deliver('dm-call-state', { withUserId: 'ann', roomId: 'r', participantIds: ['me'] });
      return later(1000);
    },
  ],
  [
    'leaves it just afterwards',
    () => {
      device.meet('p1', 'ann');
      device.mesh.callbacks.onPeerLeft('p1', 'Ann');
    },
  ],
])('a friend who is called while listed in a running call, but %s, is rung', async (_, leaves) => {
  device = startCallDevice(staying);
  device.deliver('dm-call-state', { withUserId: 'ann', roomId: 'r', participantIds: ['ann'] });
  device.call.startCall(ann);
  await later();
  device.rooms.last().accept();
  expect([device.call.phase, spoken()]).toEqual(['active', ['dm-call-join']]);
  await leaves();
  await later();
  expect([device.call.phase, spoken().filter((type) => !type.startsWith('outgoing'))]).toEqual([
    'ringing-out',
    ['dm-call-leave', 'call-invite', 'dm-call-join'],
  ]);
  device.call.leave();
});

test('whoever wants no call to end by itself stays in an empty room, and in a call that the friend has left', async () => {
  device = startCallDevice(staying);
  ring();
  device.call.acceptIncoming();
  await later();
  device.enterRoom();
  await later(10 * MINUTE);
  device.meet('p1', 'ann');
  await later(MINUTE);
  device.mesh.callbacks.onPeerLeft('p1', 'Ann');
  await later(10 * MINUTE);
  expect([device.call.phase, device.told()]).toEqual(['active', []]);
});

describe('two who call one another at once', () => {
  // Room ids that sort before and after every id that this phone may make.
  const [FIRST, LAST] = ['', '~'];
  const refuses = (roomId: string) => device.deliver('call-declined', { byUserId: 'ann', roomId });

  test('meet in the first of the two rooms, without a camera', async () => {
    await callAnn();
    device.call.toggleMic();
    ring('ann', FIRST, { kind: 'video' });
    await later();
    expect(device.sent()).toEqual([{ type: 'dm-call-join', withUserId: 'ann', roomId: FIRST }]);
    device.rooms.last().accept();
    expect(device.rooms.last().frames[0]).toMatchObject({ type: 'join', room: FIRST });
    device.meet('p1', 'ann');
    await later(7000);
    expect(device.call).toMatchObject({ phase: 'active', micOn: false, cameraOn: false });
    device.call.leave();
    expect([spoken(), device.told()]).toEqual([['dm-call-leave', 'incoming answered 7'], []]);
  });

  test('and one of them hangs up: the ring that was left behind ends, too', async () => {
    const room = await callAnn();
    ring('ann', FIRST);
    device.sent();
    device.call.leave();
    expect(device.sent()).toMatchObject([{ type: 'dm-call-leave' }, { type: 'call-cancel', roomId: room }]);
  });

  test('stay in this phone’s room where that is the first, and the other stops ringing', async () => {
    await callAnn();
    ring('ann', LAST);
    expect([device.call.phase, device.calls.ringing.get(), spoken()]).toEqual(['ringing-out', null, []]);
    device.meet('p1', 'ann');
    expect(device.sent()).toEqual([{ type: 'call-decline', toUserId: 'ann', roomId: LAST }]);
    // Ann's ring may also arrive after she has joined.
    ring('ann', `${LAST}~`);
    expect(spoken()).toEqual(['call-decline']);
    device.call.leave();
    expect(spoken()).toEqual(['dm-call-leave', 'outgoing answered 0']);
  });

  test('meet in the other room when her phone refuses this one’s call', async () => {
    const room = await callAnn();
    ring('ann', LAST);
    refuses(room);
    expect(device.sent()).toEqual([{ type: 'dm-call-join', withUserId: 'ann', roomId: LAST }]);
    expect([device.call.phase, device.told()]).toEqual(['active', []]);
    device.call.leave();
    // The next call isn't affected.
    device.sent();
    refuses(await callAnn());
    expect([device.call.phase, device.told()]).toEqual(['idle', ['Your call was declined.']]);
  });
});

describe('alone in a call between two', () => {
  const ENDED = 'Call ended — you were the only one left.';
  const leaves = (id = 'p1') => device.mesh.callbacks.onPeerLeft(id, 'Ann');
  const restarts = (id = 'p1') => device.mesh.callbacks.onPeerReconnecting(id, 'restart', 'Ann');

  beforeEach(async () => {
    await callAnn();
    device.meet('p1', 'ann');
  });
  const endsAfter = async (ms: number) => {
    await later(ms - 1);
    expect([device.call.phase, device.told()]).toEqual(['active', []]);
    await later(1);
    expect([device.call.phase, device.told()]).toEqual(['idle', [ENDED]]);
  };

  test('it ends after a minute', async () => {
    leaves();
    await endsAfter(MINUTE);
  });

  test('a friend who was disconnected together with this phone is awaited for a moment', async () => {
    const misses = (id: string) => device.mesh.callbacks.onPeerReconnecting(id, 'absent', 'Ann');
    misses('p1');
    expect(device.call.isFriendAwaited).toBe(true);
    device.meet('p2', 'ann');
    expect(device.call.isFriendAwaited).toBe(false);
    misses('p2');
    await later(10_000);
    expect(device.call.isFriendAwaited).toBe(false);
    await endsAfter(50_000);
  });

  test.each([
    ['and of whom the room has told', () => leaves()],
    ['and of whom nobody has told', () => later(10_000)],
  ])('a friend who was cut off %s rings here when she calls again', async (_, cutOff) => {
    await cutOff();
    device.sent();
    ring('ann', 'r2');
    expect([device.call.phase, device.calls.ringing.get()?.roomId, spoken()]).toEqual([
      'idle',
      'r2',
      ['dm-call-leave', expect.stringContaining('outgoing answered')],
    ]);
    device.call.declineIncoming();
  });

  test('a friend who was cut off from a call of three, and calls again, is turned away', () => {
    device.meet('p2', 'ben');
    leaves();
    device.sent();
    ring('ann', 'r2');
    expect([device.call.phase, spoken()]).toEqual(['active', ['call-decline', 'incoming missed 0']]);
    device.call.leave();
  });

  test('it waits longer for a phone that restarts, but not for one that won’t come back', async () => {
    restarts();
    await later(100_000);
    device.meet('p2', 'ann');
    restarts('p2');
    expect(device.call.isFriendAwaited).toBe(true);
    await later(20_000);
    leaves('p2');
    expect(device.call.isFriendAwaited).toBe(false);
    await endsAfter(40_000);
  });

  test('it goes on when she comes back, even with the same peer id', async () => {
    restarts();
    device.mesh.callbacks.onPeerState('p1', { videoOn: true, micOn: true, cameraOn: true, sharing: null });
    expect(device.call.participants.size).toBe(0);
    device.meet('p1', 'ann');
    await later(10 * MINUTE);
    expect([device.call.phase, device.call.participants.size]).toEqual(['active', 1]);
  });

  test('a call that ran out while the phone slept ends when it wakes up, and a new ring goes on', async () => {
    leaves();
    device.clock.setNow(device.clock.now() + 5 * MINUTE);
    ring('ben', 'r2');
    expect([device.call.phase, device.told(), device.calls.ringing.get()?.roomId]).toEqual([
      'idle',
      [ENDED],
      'r2',
    ]);
  });

  test('moving to the tablet is no group call, and a third person makes it one', async () => {
    device.meet('p2', 'me');
    device.meet('p3', 'ann');
    await later(1000);
    device.sent();
    device.call.leave();
    expect(spoken()).toEqual(['dm-call-leave', 'outgoing answered 1']);
    await callAnn();
    device.meet('p4', 'ann');
    device.meet('p5', 'ben');
    device.call.leave();
    expect(spoken()).toEqual(['dm-call-leave']);
  });
});
